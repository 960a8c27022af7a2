import { LoaderCircle, Pencil } from 'lucide-react';
import { type ChangeEvent, useRef } from 'react';
import { toast } from 'sonner';
import { cx, Menu } from '../kit/index.ts';
import { TeamLogo, useTeamAction, withReason } from '../teams/index.ts';

const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp'];
const MAX_FILE_BYTES = 10 * 1024 * 1024;
const LOGO_PIXELS = 256;

/** The whole image, centred on a transparent square. */
async function resizeLogoToWebp(file: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(file);
  const canvas = new OffscreenCanvas(LOGO_PIXELS, LOGO_PIXELS);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('no_canvas');
  const scale = LOGO_PIXELS / Math.max(bitmap.width, bitmap.height);
  const [width, height] = [bitmap.width * scale, bitmap.height * scale];
  context.imageSmoothingQuality = 'high';
  context.drawImage(bitmap, (LOGO_PIXELS - width) / 2, (LOGO_PIXELS - height) / 2, width, height);
  bitmap.close();
  return canvas.convertToBlob({ type: 'image/webp', quality: 0.9 });
}

interface TeamLogoEditorProps {
  teamId: string;
  name: string;
  logoUrl: string | null;
  editable: boolean;
  onChanged: () => unknown;
}

export function TeamLogoEditor({ teamId, name, logoUrl, editable, onChanged }: TeamLogoEditorProps) {
  const { run, busy } = useTeamAction({ toasts: true });
  const chooser = useRef<HTMLInputElement>(null);
  const logo = <TeamLogo name={name} logoUrl={logoUrl} />;
  if (!editable) return logo;

  const upload = ({ target }: ChangeEvent<HTMLInputElement>) => {
    const file = target.files?.[0];
    // Emptied, or picking the same file again would raise no event.
    target.value = '';
    if (!file) return;
    if (!IMAGE_TYPES.includes(file.type)) return toast.error('Use a PNG, JPEG or WebP image.');
    if (file.size > MAX_FILE_BYTES) return toast.error('That image is too large. Use one under 10 MB.');
    return run({
      name: 'logo_set',
      async call(teams) {
        const image = await resizeLogoToWebp(file);
        return teams.setLogo(teamId, new Uint8Array(await image.arrayBuffer()), image.type);
      },
      explain: (code) => (code ? withReason("Couldn't upload the logo.")(code) : "Couldn't read that image."),
      onDone: onChanged,
    });
  };
  const remove = () =>
    run({
      name: 'logo_cleared',
      call: (teams) => teams.clearLogo(teamId),
      explain: withReason("Couldn't remove the logo."),
      onDone: onChanged,
    });
  const choose = () => chooser.current?.click();

  const mark = (
    <button
      type="button"
      aria-label={logoUrl ? 'Change team logo' : 'Upload a team logo'}
      title={logoUrl ? 'Change logo' : 'Upload a logo'}
      disabled={busy}
      onClick={logoUrl ? undefined : choose}
      className="group absolute inset-0 rounded-card"
    >
      <span
        aria-hidden
        className={cx(
          'absolute inset-0 grid place-items-center rounded-card bg-[#000]/55 text-[#fff] transition-opacity duration-150',
          !busy && 'opacity-0 group-hover:opacity-100',
        )}
      >
        {busy ? <LoaderCircle className="size-4 animate-turn" /> : <Pencil className="size-4" />}
      </span>
      {!logoUrl && !busy && (
        <Pencil
          aria-hidden
          className="absolute -right-1 -bottom-1 size-4.5 rounded-full border border-line bg-float p-[3px] text-soft"
        />
      )}
    </button>
  );
  const entries = [
    { label: 'Change logo', onSelect: choose },
    { label: 'Remove logo', danger: true, onSelect: remove },
  ];
  return (
    <div className="relative shrink-0">
      {logo}
      {logoUrl ? <Menu trigger={mark} entries={entries} align="start" /> : mark}
      <input ref={chooser} type="file" hidden accept={IMAGE_TYPES.join()} onChange={upload} />
    </div>
  );
}
