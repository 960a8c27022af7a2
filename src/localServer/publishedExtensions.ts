/**
 * The ids under which the extension is published. These are placeholders: put the stores' ids here with the first
 * release of the extension.
 */

/** In order: the id in the Chrome Web Store, which other Chromium browsers use too, in Edge's store, and unpacked. */
export const CHROMIUM_EXTENSION_IDS: readonly string[] = [
  'kfjmhiopcnaebdlgkfjmhiopcnaebdlg',
  'pbgdnlaicohkmefjpbgdnlaicohkmefj',
  'hdoeplbkimcfagnjhdoeplbkimcfagnj',
];

export const FIREFOX_EXTENSION_ID = 'extension@workmosaic.example';

/** The extension inside the program's own bundle on macOS. */
export const EXTENSION_BUNDLE_ID = 'com.quillmere.workmosaic.safari-extension';
