// The names by which other parts of the program drive the console from outside: its own scenarios, tests, and
// whoever tries something out by hand. What a module exports is not global; what is missing here cannot be reached.
// A name can be assigned from outside when its module exports a function for that: setKnownMons for knownMons.

import * as texts from '../shared/i18n.js';
import * as recording from './cast/recording.js';
import * as streamSettings from './cast/stream-settings.js';
import * as commands from './common/commands.js';
import * as core from './common/core.js';
import * as dialogs from './common/dialogs.js';
import * as log from './common/log.js';
import * as menus from './common/menus.js';
import * as state from './common/state.js';
import * as tilePlaces from './common/tile-places.js';
import * as addInput from './inputs/add-input.js';
import * as fileList from './inputs/file-list.js';
import * as guestCalls from './inputs/guest-calls.js';
import * as inputCommands from './inputs/input-commands.js';
import * as inputEditor from './inputs/input-editor.js';
import * as inputMenu from './inputs/input-menu.js';
import * as inputTiles from './inputs/input-tiles.js';
import * as inputs from './inputs/inputs.js';
import * as layers from './inputs/layers.js';
import * as layoutFields from './inputs/layout-fields.js';
import * as networkInputs from './inputs/network-inputs.js';
import * as slides from './inputs/slides.js';
import * as buses from './program/buses.js';
import * as multiview from './program/multiview.js';
import * as overlays from './program/overlays.js';
import * as playlist from './program/playlist.js';
import * as previewPlayer from './program/preview-player.js';
import * as ptz from './program/ptz.js';
import * as replay from './program/replay.js';
import * as screens from './program/screens.js';
import * as scripts from './program/scripts.js';
import * as transitions from './program/transitions.js';
import * as videoTimes from './program/video-times.js';
import * as settingsScreens from './settings/settings-screens.js';
import * as settings from './settings/settings.js';
import * as mixerDialogs from './sound/mixer-dialogs.js';
import * as mixerState from './sound/mixer-state.js';
import * as mixer from './sound/mixer.js';
import * as dataSources from './titles/data-sources.js';
import * as social from './titles/social.js';
import * as titleDialog from './titles/title-dialog.js';
import * as titleTables from './titles/title-tables.js';

function hand(module, ...names) {
  for (const name of names) {
    const assign = module['set' + name[0].toUpperCase() + name.slice(1)];
    Object.defineProperty(window, name, { get: () => module[name], set: assign });
  }
}

hand(texts, 'TEXTS');
hand(recording, 'castInfo', 'loadCastInfo', 'openCast');
hand(streamSettings, 'openStreamDlg', 'renderVerticalGuide', 'serviceChanged');
hand(commands, 'call');
hand(core, '$', 'findCue', 'LS', 'S', 'showActions', 'shownSource');
hand(dialogs, 'openDialogs');
hand(log, 'toggleLog');
hand(menus, 'closeCueMenu');
hand(state, 'selectChannel');
hand(tilePlaces, 'overlayOpen');
hand(addInput, 'openAddInput', 'openWebDialog');
hand(fileList, 'openListDialog');
hand(guestCalls, 'openCallDialog');
hand(inputCommands, 'removeCue', 'updateCue');
hand(inputEditor, 'editCue');
hand(inputMenu, 'openCueMenu');
hand(inputTiles, 'tiles');
hand(inputs, 'renderCues', 'settling');
hand(layers, 'openMultiDialog');
hand(layoutFields, 'defaultLayout', 'storedLayout');
hand(networkInputs, 'openStreamDialog');
hand(slides, 'applyView');
hand(buses, 'endProgram');
hand(multiview, 'openMultiview');
hand(overlays, 'openOverlayFx');
hand(playlist, 'openPlaylist');
hand(previewPlayer, 'previewPlayer');
hand(ptz, 'openPtz');
hand(replay, 'openReplay');
hand(screens, 'addOutput', 'checkNewMonitor', 'knownMons', 'removeOutput', 'toggleFullscreenMenu');
hand(scripts, 'openScripts', 'startScript', 'stopScript');
hand(transitions, 'onTbarSet', 'previewReady', 'tbar');
hand(videoTimes, 'videoPosition');
hand(settingsScreens, 'outDraft', 'renderOutRows');
hand(settings, 'openSettings', 'setTab');
hand(mixerDialogs, 'openAudioInput', 'openDuck', 'openMasterFx');
hand(mixerState, 'mixState');
hand(mixer, 'renderMixer');
hand(dataSources, 'openDataSources');
hand(social, 'openSocial');
hand(titleDialog, 'importGtTitle', 'openTitleDialog');
hand(titleTables, 'bindTitle', 'dataTable');
