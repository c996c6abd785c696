export { keepPending } from '../kernel/promises';
