/**
 * The hints that finish setting the program up: Home's card, the toasts and the prompt. What they remember is kept
 * for as long as the page lives in `session.ts`, for longer through `useSetupNudgePatch`.
 */

export { AccessibilityToast } from './AccessibilityToast.tsx';
export { SetupCard } from './SetupCard.tsx';
export { SetupToasts } from './SetupToasts.tsx';
export { SetupWindowPrompt } from './SetupWindowPrompt.tsx';
export * from './session.ts';
export * from './useSetupNudgePatch.ts';
export { useUnseenArrivals } from './useUnseenArrivals.ts';
