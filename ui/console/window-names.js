// The names by which other parts of the program drive the console from outside: its own scenarios, tests, and
// whoever tries something out by hand. What a module exports is not global; what is missing here cannot be reached.
// A name can be assigned from outside when its module exports a function for that: setKnownMons for knownMons.

import * as texts from '../shared/i18n.js';
import * as addInput from './add-input.js';
import * as buses from './buses.js';
import * as commands from './commands.js';
import * as core from './core.js';
import * as dataSources from './data-sources.js';
import * as dialogs from './dialogs.js';
import * as fileList from './file-list.js';
import * as inputActions from './input-actions.js';
import * as inputEditor from './input-editor.js';
import * as inputMenu from './input-menu.js';
import * as inputs from './inputs.js';
import * as layers from './layers.js';
import * as layoutFields from './layout-fields.js';
import * as log from './log.js';
import * as mediaBars from './media-bars.js';
import * as mixer from './mixer.js';
import * as mixerDialogs from './mixer-dialogs.js';
import * as multiview from './multiview.js';
import * as networkInputs from './network-inputs.js';
import * as overlays from './overlays.js';
import * as playlist from './playlist.js';
import * as programPicture from './program-picture.js';
import * as recording from './recording.js';
import * as screens from './screens.js';
import * as scripts from './scripts.js';
import * as settings from './settings.js';
import * as settingsScreens from './settings-screens.js';
import * as showFile from './show-file.js';
import * as slides from './slides.js';
import * as social from './social.js';
import * as state from './state.js';
import * as streamSettings from './stream-settings.js';
import * as titleData from './title-data.js';
import * as titleDialog from './title-dialog.js';
import * as transitions from './transitions.js';

function hand(module, ...names) {
  for (const name of names) {
    const assign = module['set' + name[0].toUpperCase() + name.slice(1)];
    Object.defineProperty(window, name, { get: () => module[name], set: assign });
  }
}

hand(texts, 'TEXTS');
hand(addInput, 'openAddInput', 'openWebDialog');
hand(buses, 'endProgram', 'previewPlayer');
hand(commands, 'call');
hand(core, '$', 'LS', 'S', 'findCue', 'shownSource');
hand(dataSources, 'openDataSources');
hand(dialogs, 'openDialogs');
hand(fileList, 'openListDialog');
hand(inputActions, 'removeCue', 'updateCue');
hand(inputEditor, 'editCue');
hand(inputMenu, 'closeCueMenu', 'openCueMenu');
hand(inputs, 'renderCues', 'settling', 'tiles');
hand(layers, 'openMultiDialog');
hand(layoutFields, 'defaultLayout', 'storedLayout');
hand(log, 'toggleLog');
hand(mediaBars, 'videoPosition');
hand(mixer, 'mixState', 'renderMixer');
hand(mixerDialogs, 'openAudioInput', 'openDuck', 'openMasterFx');
hand(multiview, 'openMultiview');
hand(networkInputs, 'openStreamDialog');
hand(overlays, 'openOverlayFx');
hand(playlist, 'openPlaylist');
hand(programPicture, 'overlayOpen');
hand(recording, 'castInfo', 'loadCastInfo', 'openCast');
hand(screens, 'addOutput', 'checkNewMonitor', 'knownMons', 'removeOutput', 'toggleFullscreenMenu');
hand(scripts, 'openScripts', 'startScript', 'stopScript');
hand(settings, 'openSettings', 'setTab');
hand(settingsScreens, 'outDraft', 'renderOutRows');
hand(showFile, 'showActions');
hand(slides, 'applyView');
hand(social, 'openSocial');
hand(state, 'selectChannel');
hand(streamSettings, 'openStreamDlg', 'renderVerticalGuide', 'serviceChanged');
hand(titleData, 'bindTitle', 'dataTable');
hand(titleDialog, 'importGtTitle', 'openTitleDialog');
hand(transitions, 'onTbarSet', 'previewReady', 'tbar');
