import { Toaster } from 'sonner';

/** The CSS variable with the height of whatever else stands in the toasts' corner. */
export const TOAST_FLOOR = '--toast-floor';

/** Where short notices appear; `toast` of sonner shows one from anywhere. */
export function Toasts() {
  return (
    <Toaster
      position="bottom-right"
      gap={8}
      // Above the button of the support chat.
      offset={{ bottom: `calc(76px + var(${TOAST_FLOOR}, 0px))` }}
      toastOptions={{
        unstyled: true,
        classNames: {
          toast:
            'no-drag flex w-90 items-start gap-3 rounded-card border border-line bg-float p-4 font-sans text-13 text-text shadow-float',
          title: 'font-medium',
          description: 'text-soft',
          actionButton:
            'ml-auto h-7 shrink-0 rounded-control border border-line px-2 text-12 font-medium hover:bg-hover',
          closeButton: 'text-soft hover:text-text',
          error: '[&_[data-icon]]:text-bad',
          success: '[&_[data-icon]]:text-good',
        },
      }}
    />
  );
}
