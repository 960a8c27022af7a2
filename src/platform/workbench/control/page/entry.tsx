import { createRoot } from 'react-dom/client';
import { keepFocus, TooltipArea } from '../../../../ui/kit/index.ts';
import { ControlPage } from './ControlPage.tsx';
import './page.css';

const dark = matchMedia('(prefers-color-scheme: dark)');
const adoptTheme = () => document.documentElement.classList.toggle('dark', dark.matches);
adoptTheme();
dark.addEventListener('change', adoptTheme);

keepFocus();
createRoot(document.getElementById('root')!).render(
  <TooltipArea>
    <ControlPage />
  </TooltipArea>,
);
