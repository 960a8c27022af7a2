/** The guided tour of the main window. Screens mark its stops with `data-tour` and import nothing from here. */
export { ProductTour } from './ProductTour.tsx';
