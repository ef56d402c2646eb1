export const steady = {
  vset: {},
};
