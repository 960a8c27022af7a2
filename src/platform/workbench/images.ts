import type { ImageHost } from '../platform.ts';
import { drawIcon } from './drawnIcon.ts';
import type { ScriptedDesktop } from './scriptedDesktop.ts';
import type { WorkbenchWindow } from './window.ts';

const ICON_PX = 32;

/** Pictures are scaled by the browser, in any page that is open. */
export function createImages(desktop: ScriptedDesktop, windows: readonly WorkbenchWindow[]): ImageHost {
  return {
    async fileIconPng(path) {
      const application = desktop.byPath(path);
      return application ? drawIcon(application.name, ICON_PX) : null;
    },
    async resizeToPng(image, size) {
      const window = windows.find((open) => open.url() !== '');
      const scaled = await window?.evaluate(scaleInPage(image, size)).catch(() => null);
      return typeof scaled === 'string' ? Buffer.from(scaled, 'base64') : null;
    },
  };
}

const scaleInPage = (image: Uint8Array, size: number) => `(async () => {
  const bytes = Uint8Array.from(atob('${Buffer.from(image).toString('base64')}'), (char) => char.charCodeAt(0));
  const picture = await createImageBitmap(new Blob([bytes]));
  const canvas = new OffscreenCanvas(${size}, ${size});
  const context = canvas.getContext('2d');
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, 0, 0, ${size}, ${size});
  const scaled = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
  return btoa(String.fromCharCode(...scaled));
})()`;
