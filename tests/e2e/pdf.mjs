import fs from 'node:fs';

// A PDF of plain pages, each in a colour as [red, green, blue].
export function writePdf(file, colours) {
  const objects = ['<</Type/Catalog/Pages 2 0 R>>',
                   `<</Type/Pages/Count ${colours.length}/Kids[${colours.map((_, i) => `${4 + i * 2} 0 R`).join(' ')}]>>`];
  colours.forEach((colour, i) => {
    const drawing = `${colour.map((part) => (part / 255).toFixed(3)).join(' ')} rg 0 0 960 540 re f`;
    objects.push(`<</Length ${drawing.length}>>\nstream\n${drawing}\nendstream`,
                 `<</Type/Page/Parent 2 0 R/MediaBox[0 0 960 540]/Contents ${3 + i * 2} 0 R>>`);
  });
  let text = '%PDF-1.4\n';
  const places = objects.map((object, i) => {
    const at = text.length;
    text += `${i + 1} 0 obj\n${object}\nendobj\n`;
    return at;
  });
  const table = text.length;
  text += `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n` +
    places.map((at) => String(at).padStart(10, '0') + ' 00000 n \n').join('');
  fs.writeFileSync(file, text + `trailer<</Size ${objects.length + 1}/Root 1 0 R>>\nstartxref\n${table}\n%%EOF`);
}
