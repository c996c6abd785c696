export { AnnouncingSource } from '../kernel/events';
