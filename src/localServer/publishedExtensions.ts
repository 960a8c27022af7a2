/**
 * The ids under which a release of the extension is published. They belong to the release: put the stores' ids
 * here with the first one.
 */

/** The Chrome Web Store's, which other Chromium browsers install too, that of Edge's store, the unpacked build's. */
export const CHROMIUM_EXTENSION_IDS: readonly string[] = [
  'kfjmhiopcnaebdlgkfjmhiopcnaebdlg',
  'pbgdnlaicohkmefjpbgdnlaicohkmefj',
  'hdoeplbkimcfagnjhdoeplbkimcfagnj',
];

export const FIREFOX_EXTENSION_ID = 'extension@workmosaic.example';

/** The extension inside the program's own bundle on macOS. */
export const EXTENSION_BUNDLE_ID = 'com.quillmere.workmosaic.safari-extension';
