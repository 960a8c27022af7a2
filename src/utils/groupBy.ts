export { groupBy } from '@workmosaic/shared';
