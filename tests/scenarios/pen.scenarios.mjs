export const steady = {
  pen: {samples: ['anim_test.pdf', 'anim_test.pptx']},
};
