/** The controls and surfaces that every page is built of. They know nothing of the program. */

export { Avatar } from './Avatar.tsx';
export { announce } from './announce.ts';
export { Button, type ButtonProps } from './Button.tsx';
export { Segments, Switch } from './Choice.tsx';
export { ConfirmDialog } from './ConfirmDialog.tsx';
export { cx } from './cx.ts';
export { Dialog } from './Dialog.tsx';
export { dropStrayPresses } from './dropStrayPresses.ts';
export { FailedRead, RetryButton } from './FailedRead.tsx';
export { TextArea, TextField } from './Field.tsx';
export { IconButton } from './IconButton.tsx';
export { Code, TextButton } from './Inline.tsx';
export { keepFocus } from './keepFocus.ts';
export { Menu, type MenuEntry } from './Menu.tsx';
export { useCountedAsDialog, useIsDialogOpen } from './openDialogs.ts';
export { Popover } from './Popover.tsx';
export { Note, Panel, Row, RowCard, StatusPill, type Tone } from './Rows.tsx';
export { Select } from './Select.tsx';
export { Card, Notice, PageHeader, Placeholder, Spinner } from './Surface.tsx';
export { Tabs } from './Tabs.tsx';
export { liftToasts, Toasts } from './Toasts.tsx';
export { Tooltip, TooltipArea } from './Tooltip.tsx';
export { tellCutTexts } from './tellCutTexts.ts';
export { useCopied } from './useCopied.ts';
export { follow } from './useFollowing.ts';
export { usePersonPicture, usePicture } from './usePicture.tsx';
