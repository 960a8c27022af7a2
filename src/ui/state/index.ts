/** What the main window knows of the background process, in slices under one `AppProvider`. */
export { AppProvider, useApp, useLandedTasks } from './AppProvider.tsx';
