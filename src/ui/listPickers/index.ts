/** The row and the add control of every list of applications and websites. The caller keeps the list. */
export { AddAppOrSitePicker } from './AddAppOrSitePicker.tsx';
export { AppField } from './AppField.tsx';
export { BlockListItem } from './BlockListItem.tsx';
