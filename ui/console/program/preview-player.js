// The player of the video in Preview. Program starts where it stands.

import { $, S } from '../common/core.js';

export function previewPlayer() {
  return S.engine?.preview?.render?.type === 'video' ? ZunoPicture.videoOf($('pvwScreen')) : null;
}

export function isAtEnd(player, cue) { return !(player.currentTime < (cue.markOut || player.duration) - 0.1); }
