// Settings, Performance: the graphics processor. The choice is saved at once and acts after a restart.

import { addTexts, t } from '../../shared/i18n.js';
import { $, setHidden, when } from '../common/core.js';
import { confirmBox } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { addSettingsTab } from './settings.js';

async function loadGpu() { drawGpu(await invoke('get_gpu', {}).catch(() => null)); }

function drawGpu(info) {
  if (!info) return;
  $('gpuMode').value = info.mode;
  $('gpuVideo').checked = info.hwVideoDecode;
  const adapters = (info.adapters ?? []).map(
    ({ name, vram, outputs }) =>
      name +
      (vram >= 512 ? ' (' + (vram / 1024).toFixed(1) + ' GB)' : '') +
      (outputs ? ' — ' + t('gpu.outputs', { n: outputs }) : ''),
  );
  $('gpuAdapters').textContent = adapters.length ? t('gpu.adapters') + ' ' + adapters.join('; ') : t('gpu.none');
  const pending = info.mode !== info.runningMode || info.hwVideoDecode !== info.runningHwVideoDecode;
  $('gpuPending').textContent = pending ? t('gpu.pending') : '';
  setHidden($('gpuRestart'), !pending);
  setHidden($('gpuHint'), pending || adapters.length < 2);
}

addSettingsTab('perf', 'set.tab.perf', { open: loadGpu }, `
  <label class="field"><span data-i18n="gpu.mode"></span><select id="gpuMode"><option value="auto"
      data-i18n="gpu.auto"></option>
    <option value="high" data-i18n="gpu.high"></option><option value="low" data-i18n="gpu.low"></option><option
        value="software" data-i18n="gpu.software"></option></select></label>
  <label class="check"><input id="gpuVideo" type="checkbox"><span data-i18n="gpu.hwDecode"></span></label>
  <p id="gpuAdapters" class="note"></p>
  <p id="gpuHint" class="note" data-i18n="gpu.multiHint" hidden></p>
  <div class="toolbar"><span id="gpuPending" class="warn-text"></span><button type="button" id="gpuRestart"
      data-i18n="gpu.restart" hidden></button></div>
`);

when('start', () => {
  $('gpuMode').onchange = $('gpuVideo').onchange = async () => {
    drawGpu(await call('set_gpu', { mode: $('gpuMode').value, hwVideoDecode: $('gpuVideo').checked }));
  };
  $('gpuRestart').onclick = async () => {
    if (await confirmBox(t('gpu.restart'), t('gpu.restartConfirm'), t('gpu.restart'))) await call('restart_app');
  };
});
when('language', () => { if ($('dlgSettings').open) loadGpu(); });

addTexts({
  'set.tab.perf': ['Performance', 'Hiệu năng'],
  'gpu.mode': ['Graphics processor', 'Bộ xử lý đồ họa'],
  'gpu.auto': ['Automatic', 'Tự động'],
  'gpu.high': ['The fast one', 'Loại mạnh'],
  'gpu.low': ['The power-saving one', 'Loại tiết kiệm điện'],
  'gpu.software': ['None (processor only)', 'Không dùng (chỉ CPU)'],
  'gpu.hwDecode': ['Hardware video decoding', 'Giải mã video bằng phần cứng'],
  'gpu.adapters': ['GPUs in this computer:', 'GPU trong máy này:'],
  'gpu.outputs': ['{n} screen(s)', '{n} màn hình'],
  'gpu.none': ['No GPU detected.', 'Không phát hiện GPU.'],
  'gpu.multiHint': [
    'This computer has several GPUs: choose the fast one if films stutter.',
    'Máy này có nhiều GPU: hãy chọn loại mạnh nếu video bị giật.',
  ],
  'gpu.pending': ['Saved — takes effect after restarting Zuno.', 'Đã lưu — có hiệu lực sau khi khởi động lại Zuno.'],
  'gpu.restart': ['Restart Zuno', 'Khởi động lại Zuno'],
  'gpu.restartConfirm': [
    'Restart Zuno now to apply the GPU settings? Your show is saved automatically.',
    'Khởi động lại Zuno ngay để áp dụng cài đặt GPU? Chương trình được lưu tự động.',
  ],
});
