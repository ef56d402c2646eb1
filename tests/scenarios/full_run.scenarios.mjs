export const steady = {
  selftest: {option: '--selftest', folder: 'app_selftest', limit: 900,
             samples: ['selftest_red_green.png', 'selftest_red_green.tiff', 'selftest_transparent.png', 'heavy_photo.jpg', 'anim_test.pdf',
                       'anim_test.pptx', 'anim_test_legacy.ppt', 'heavy_60p.pdf', 'ghi_chu.txt']},
};
