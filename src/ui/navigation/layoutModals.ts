import { useOutletContext } from 'react-router-dom';

export type ModalName = 'settings' | 'help';

/** How a routed page opens the dialogs that belong to the window's frame. */
export interface LayoutModals {
  /** `switchFor` names a setting: the dialog then begins at its switch. */
  openModal: (name: ModalName, options?: { tab?: string; switchFor?: string; topic?: string }) => void;
  closeModal: () => void;
}

export const OPEN_SETTINGS_EVENT = 'workmosaic:open-settings';

export const useLayoutModals = () => useOutletContext<LayoutModals>();
