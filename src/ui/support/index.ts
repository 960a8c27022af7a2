/** The support chat and the release notes. */

export { SupportAssistant } from './SupportAssistant.tsx';
export { WhatsNewModal } from './WhatsNewModal.tsx';
