/** The shell asks whether a key is there, and takes `undefined` for "no": it would even lock the developer tools. */
export function onlySet<Options extends object>(options: Options): Options {
  return Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined)) as Options;
}
