import { captureEvent } from '../analytics/index.ts';
import { Button, Dialog } from '../kit/index.ts';
import { openPage } from '../openPage.ts';
import { LOGO_URL, RELEASES_PAGE_URL } from '../product/index.ts';
import { renderReleaseInline } from './inlineMarkdown.tsx';
import { type NotesBlock, parseReleaseNotes } from './parseReleaseNotes.ts';
import { RELEASE_NOTES } from './releaseNotes.ts';
import type { WhatsNewModalProps } from './WhatsNewModal.tsx';

function Block({ block, isFirst }: { block: NotesBlock; isFirst: boolean }) {
  if (block.kind === 'list') {
    return (
      <ul className="flex list-disc flex-col gap-1 pl-4 text-soft marker:text-faint">
        {block.items.map((item) => (
          <li key={item}>{renderReleaseInline(item)}</li>
        ))}
      </ul>
    );
  }
  if (block.kind === 'heading') return <h3 className="mt-3 font-semibold first:mt-0">{block.text}</h3>;
  return <p className={isFirst ? 'text-15 leading-5.5' : 'text-soft'}>{renderReleaseInline(block.text)}</p>;
}

export function ReleaseNotes({ markdown }: { markdown: string }) {
  return (
    <div className="selectable flex flex-col gap-2">
      {parseReleaseNotes(markdown).map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a fixed text
        <Block key={index} block={block} isFirst={index === 0} />
      ))}
    </div>
  );
}

export function WhatsNewDialog({ version, onClose }: WhatsNewModalProps) {
  const dismiss = () => {
    captureEvent('whats_new_dismissed', { version });
    onClose();
  };
  return (
    <Dialog
      open
      bare
      insistent
      topmost
      width="reading"
      title="What's new"
      onClose={dismiss}
      onEscape={dismiss}
    >
      <div className="flex max-h-[80vh] flex-col">
        <div className="flex items-center gap-3 border-line border-b px-6 py-4">
          <img src={LOGO_URL} alt="" className="size-10" />
          <p>
            <span className="block font-medium text-12 text-accent">What's new</span>
            <span className="font-semibold text-20">Workmosaic {version}</span>
          </p>
        </div>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard has to reach what scrolls */}
        <div tabIndex={0} className="min-h-0 overflow-y-auto px-6 py-5 -outline-offset-2">
          <ReleaseNotes markdown={RELEASE_NOTES} />
        </div>
        <div className="flex justify-between border-line border-t px-6 py-4">
          <Button look="quiet" className="-ml-3" onClick={() => openPage(RELEASES_PAGE_URL)}>
            All release notes
          </Button>
          <Button look="primary" onClick={dismiss}>
            Got it
          </Button>
        </div>
      </div>
    </Dialog>
  );
}
