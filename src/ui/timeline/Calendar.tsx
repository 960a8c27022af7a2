import { HomePage } from '../home/HomePage.tsx';

export function Calendar() {
  return <HomePage />;
}
