/**
 * The ids under which the extension is published. These are placeholders: put the stores' ids here with the first
 * release of the extension, and `false` below.
 */
const ARE_PLACEHOLDERS: boolean = true;

/** In order: the id in the Chrome Web Store, which other Chromium browsers use too, in Edge's store, and unpacked. */
export const CHROMIUM_EXTENSION_IDS: readonly string[] = [
  'kfjmhiopcnaebdlgkfjmhiopcnaebdlg',
  'pbgdnlaicohkmefjpbgdnlaicohkmefj',
  'hdoeplbkimcfagnjhdoeplbkimcfagnj',
];

/** The extensions of Chromium browsers that may connect; null while nobody knows their ids. */
export const ADMITTED_CHROMIUM_IDS = ARE_PLACEHOLDERS ? null : CHROMIUM_EXTENSION_IDS;

export const FIREFOX_EXTENSION_ID = 'extension@workmosaic.example';

/** The extension inside the program's own bundle on macOS. */
export const EXTENSION_BUNDLE_ID = 'com.quillmere.workmosaic.safari-extension';
