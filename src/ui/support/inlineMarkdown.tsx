import { Fragment, type ReactNode } from 'react';
import { Code, TextButton } from '../kit/index.ts';
import { openPage } from '../openPage.ts';

/** The text with each match of `spans` drawn by `draw`. Whatever it holds, it becomes text and never markup. */
function withSpans(
  text: string,
  spans: RegExp,
  draw: (groups: Record<string, string>) => ReactNode,
): ReactNode[] {
  const pieces: ReactNode[] = [];
  let end = 0;
  for (const { 0: whole, index, groups = {} } of text.matchAll(spans)) {
    pieces.push(text.slice(end, index), <Fragment key={index}>{draw(groups)}</Fragment>);
    end = index + whole.length;
  }
  return [...pieces, text.slice(end)];
}

function drawSpan({ bold, italic, code, label, url }: Record<string, string>): ReactNode {
  if (bold) return <strong className="font-semibold text-text">{bold}</strong>;
  if (italic) return <em>{italic}</em>;
  if (code) return <Code>{code}</Code>;
  return <TextButton onClick={() => openPage(url)}>{label}</TextButton>;
}

const REPLY_INLINE_PATTERN = /\*\*(?<bold>.+?)\*\*|\*(?<italic>.+?)\*|`(?<code>.+?)`/g;
const RELEASE_INLINE_PATTERN =
  /\*\*(?<bold>[^*]+)\*\*|`(?<code>[^`]+)`|\[(?<label>[^\]]+)\]\((?<url>[^)]+)\)/g;

/** A reply of the assistant: bold, italic and code, and no links. */
export const renderInlineMarkdown = (text: string) => withSpans(text, REPLY_INLINE_PATTERN, drawSpan);

/** A line of the release notes: bold, code and links. */
export const renderReleaseInline = (text: string) => withSpans(text, RELEASE_INLINE_PATTERN, drawSpan);
