/** The controls and surfaces that every page is built of. They know nothing of the program. */
export { Button, type ButtonProps, IconButton } from './Button.tsx';
export { Segments, Switch } from './Choice.tsx';
export { cx } from './cx.ts';
export { Dialog } from './Dialog.tsx';
export { FailedRead, RetryButton } from './FailedRead.tsx';
export { TextArea, TextField } from './Field.tsx';
export { Menu, type MenuEntry } from './Menu.tsx';
export { Popover } from './Popover.tsx';
export { Card, Notice, PageHeader, Placeholder } from './Surface.tsx';
export { Tabs } from './Tabs.tsx';
export { Toasts } from './Toasts.tsx';
export { Tooltip, TooltipArea } from './Tooltip.tsx';
