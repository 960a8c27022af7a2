import { Toaster } from 'sonner';

const ID = 'toasts';
const FLOOR = '--toast-floor';

/**
 * Lifts them above whatever else stands in their corner. Said on the root, it would have every element of the page
 * styled anew.
 */
export function liftToasts(heightPx: number): void {
  document.getElementById(ID)?.style.setProperty(FLOOR, `${heightPx}px`);
}

/** Where short notices appear; `toast` of sonner shows one from anywhere. */
export function Toasts() {
  return (
    <div id={ID}>
      <Toaster
        position="bottom-right"
        gap={8}
        // Above the button of the support chat.
        offset={{ bottom: `calc(76px + var(${FLOOR}, 0px))` }}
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
    </div>
  );
}
