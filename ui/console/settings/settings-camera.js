// Settings, Screens: Program as a camera for video calls on this computer.

import { addTexts, t } from '../../shared/i18n.js';
import { $, setDisabled, setText, when } from '../common/core.js';
import { call } from '../common/commands.js';
import { addToSettingsTab } from './settings.js';
import './settings-screens.js';

function draw({ ndiOn, ndiName, webcam }) {
  setText($('vcamState'), t(ndiOn ? 'vc.on' : webcam ? 'vc.off' : 'vc.missing', { n: ndiName }));
  setText($('vcamSwitch'), t(ndiOn ? 'vc.stop' : 'vc.start'));
  setDisabled($('vcamSwitch'), !ndiOn && !webcam);
  $('vcamSwitch').onclick = () => {
    setDisabled($('vcamSwitch'), true);
    call('vcam_start', { on: !ndiOn }).then(draw, open);
  };
}

function open() { invoke('vcam_info').then(draw).catch(() => {}); }

addToSettingsTab('outputs', { open }, `
  <div class="field"><span data-i18n="vc.title"></span><div class="row">
    <button type="button" id="vcamSwitch"></button><span id="vcamState"></span></div></div>
  <p class="note" data-i18n="vc.note"></p>
`);
when('language', () => { if ($('dlgSettings').open) open(); });

addTexts({
  'vc.title': ['Virtual camera', 'Camera ảo'],
  'vc.start': ['Start', 'Bật'],
  'vc.stop': ['Stop', 'Tắt'],
  'vc.on': ['Video calls on this computer see Program as the camera "{n}"',
            'Cuộc gọi video trên máy này thấy Program dưới dạng camera "{n}"'],
  'vc.off': ['Off', 'Đang tắt'],
  'vc.missing': ['PipeWire and WirePlumber must be running on this computer',
                 'Máy này cần đang chạy PipeWire và WirePlumber'],
  'vc.note': [
    'Name, source and size are those of the NDI settings when it starts. Browsers find the camera through ' +
      'xdg-desktop-portal, which must be installed. Chromium and Chrome also need the feature WebRtcPipeWireCamera ' +
      '(chrome://flags), Firefox media.webrtc.camera.allow-pipewire (about:config). Start other programs with pw-v4l2.',
    'Tên, nguồn và kích thước lấy từ cài đặt NDI lúc bật. Trình duyệt tìm camera qua xdg-desktop-portal, ' +
      'gói này phải được cài. Chromium và Chrome còn cần bật WebRtcPipeWireCamera (chrome://flags), Firefox cần ' +
      'media.webrtc.camera.allow-pipewire (about:config). Các chương trình khác: khởi động bằng pw-v4l2.',
  ],
});
