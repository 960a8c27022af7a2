/** The person's account: the dialog to sign in, and what to call them. */

export { AuthModal, SESSION_EXPIRED } from './AuthModal.tsx';
export { accountDisplayName } from './displayName.ts';
export { GoogleLogo } from './GoogleLogo.tsx';
export { refusalText } from './refusalText.ts';
