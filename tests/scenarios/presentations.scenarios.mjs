// Every round ends the show twice, and so many recoveries in a row are more than a real show is allowed.
export const measuring = {
  hang: {samples: ['anim_test.pptx', 'anim_test_legacy.ppt'], env: {ZUNO_RECOVER_BUDGET: '100'}, limit: 600},
  'bench-slides': {option: '--bench-slides', samples: ['anim_test.pptx'], folder: 'eval_slides', report: 'BENCH.md'},
};
