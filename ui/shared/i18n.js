// The texts an operator reads, in English and Vietnamese. Here are those that many panels share; each panel adds its
// own. PREVIEW, PROGRAM, CUT, FADE and the like are the words of the trade in both languages. {name} stands for a value
// that comes with the call.
export let TEXTS = {
  'common.ok': ['OK', 'OK'],
  'common.cancel': ['Cancel', 'Hủy'],
  'common.close': ['Close', 'Đóng'],
  'common.save': ['Save', 'Lưu'],
  'common.browse': ['Browse…', 'Chọn…'],
  'field.displayName': ['Name', 'Tên hiển thị'],
  'fallback.mp4': ['Video', 'Video'],
  'screen.n': ['Screen {n}', 'Màn {n}'],
  'init.noCore': ['Cannot connect to the app core', 'Không kết nối được lõi ứng dụng'],
};

// entries: {'mixer.title': ['English', 'Vietnamese'], ...}
export function addTexts(entries) { Object.assign(TEXTS, entries); }

export let I18N = { lang: 'en' };

// A text in the current language, with its placeholders filled. A key without a text gives itself.
export function t(key, values) {
  const pair = TEXTS[key];
  let text = pair ? pair[I18N.lang === 'vi' ? 1 : 0] || pair[0] : key;
  if (values) text = text.replace(/\{(\w+)\}/g, (whole, name) => name in values ? String(values[name]) : whole);
  return text;
}

export function setLanguage(lang) {
  I18N.lang = String(lang).toLowerCase() === 'vi' ? 'vi' : 'en';
  translatePage();
}

// Elements name their texts in attributes; a picture before the text stays.
export function translatePage() {
  document.documentElement.lang = I18N.lang;
  for (const node of document.querySelectorAll('[data-i18n]')) {
    const picture = node.querySelector(':scope > svg');
    node.textContent = t(node.dataset.i18n);
    if (picture) node.prepend(picture);
  }
  for (const node of document.querySelectorAll('[data-i18n-title]')) {
    node.title = t(node.dataset.i18nTitle);
    if (!node.textContent.trim()) node.setAttribute('aria-label', node.title);
  }
  for (const node of document.querySelectorAll('[data-i18n-placeholder]'))
    node.placeholder = t(node.dataset.i18nPlaceholder);
  for (const node of document.querySelectorAll('[data-i18n-label]')) node.label = t(node.dataset.i18nLabel);
}
