export const steady = {
  selftest: {option: '--selftest', folder: 'app_selftest',
             samples: ['selftest_red_green.png', 'heavy_photo.jpg', 'selftest_red_green.tiff', 'anim_test.pdf', 'ghi_chu.txt']},
};
