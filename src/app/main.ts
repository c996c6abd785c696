import { startPage } from './page';

// The shipped page: its edition adds nothing.
startPage(async () => ({}));
