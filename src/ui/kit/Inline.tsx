import type { ReactNode } from 'react';

/** A file's or a key's name inside a sentence. */
export function Code({ children }: { children: ReactNode }) {
  return <code className="rounded-[4px] bg-hover px-1 font-mono text-12">{children}</code>;
}

/** A button that looks like a link inside a sentence. */
export function TextButton({ onClick, children }: { onClick: () => unknown; children: ReactNode }) {
  return (
    <button
      type="button"
      onClick={onClick}
      className="rounded-[2px] font-medium text-accent underline decoration-current/40 underline-offset-2 hover:decoration-current"
    >
      {children}
    </button>
  );
}
