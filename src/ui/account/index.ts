/** The sign-in dialog and the person's name. */

export { AccountForm } from './AccountForm.tsx';
export { AuthModal, SESSION_EXPIRED } from './AuthModal.tsx';
export { BrowserWait } from './BrowserWait.tsx';
export { CODE_DIGITS, CodeForm } from './CodeForm.tsx';
export { accountDisplayName } from './displayName.ts';
export { GoogleLogo } from './GoogleLogo.tsx';
export { isUnconfirmed, refusalText } from './refusalText.ts';
