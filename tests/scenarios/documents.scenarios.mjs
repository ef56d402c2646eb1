const document = 'heavy_60p.pdf';

export const steady = {
  errpage: {samples: ['selftest_red_green.png']},
};

export const measuring = {
  keys: {args: [document], folder: 'eval_pdf', report: 'KEYS.md', limit: 400},
  pdf: {args: [document], limit: 600},
  'bench-pdf': {option: '--bench-pdf', args: [document], folder: 'eval_pdf', report: 'BENCH.md', limit: 400},
};
