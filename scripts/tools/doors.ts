/**
 * For the bundler: a folder's door only passes things on. Without this, whoever takes one thing from a folder loads
 * all of it, with every package that any of it uses.
 */
export const DOORS_ONLY_PASS_ON = {
  moduleSideEffects: [{ test: /^(?!.*node_modules).*[\\/]index\.ts$/, sideEffects: false }],
};
