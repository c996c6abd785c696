/*
 * Exercises alerts and confirm dialogs in a real container and looks at the elements that result.
 * Each test gets a new container, lifetime and controller; the timing tests replace the clock, so
 * minimum times and delays pass without waiting.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { Lifetime } from '../kernel/lifetime';
import { createDialogController, type DialogController } from './dialogs';

let container: HTMLElement;
let lifetime: Lifetime;
let dialogs: DialogController;

beforeEach(() => {
  container = document.createElement('div');
  document.body.append(container);
  lifetime = new Lifetime();
  dialogs = createDialogController(container, lifetime);
});

afterEach(() => {
  // Ending the lifetime takes the remaining alerts and their timers along before the container
  // goes.
  lifetime.end();
  container.remove();
  // Only some tests fake the clock; restoring it here keeps the confirm tests, which really wait,
  // working.
  vi.useRealTimers();
});

const alertIds = () => [...container.querySelectorAll('.alert-container > .alert')].map(({ id }) => id);

describe('alerts', () => {
  it('show cleaned markup, with ids and types that cannot leave their attributes', () => {
    // Put into markup as plain text, this id would close its attribute and start a new element.
    const id = '"><img src="x">';
    dialogs.showAlert('<b>Saved</b><img src="x" onerror="alert(1)">', 'Info', id);
    const alert = container.querySelector('.alert')!;
    expect(alert.id).toBe(id);
    expect(alert.className).toBe('alert alert-info alert-dismissible');
    // The leading sign is the close button's text; the image contributes none.
    expect(alert.textContent?.replace(/\s+/g, ' ').trim()).toBe('× Info: Saved');
    expect(container.querySelector('[onerror]')).toBeNull();
    // Closing must remove the wrapper too, not only the alert inside it.
    container.querySelector<HTMLElement>('.close')?.click();
    expect(container.childElementCount).toBe(0);
  });

  it('show once for an id, and without a close button when they must stay', () => {
    dialogs.showAlert('one', null, 'a', 'warning', false);
    // The id is already on the screen, so this call adds nothing.
    dialogs.showAlert('two', null, 'a');
    expect(alertIds()).toEqual(['a']);
    expect(container.querySelector('.close, strong')).toBeNull();
    dialogs.hideAlertById('b');
    expect(alertIds()).toEqual(['a']);
    dialogs.hideAllAlerts();
    expect(alertIds()).toEqual([]);
  });

  it('stay for their minimum time when hidden by id', () => {
    vi.useFakeTimers();
    dialogs.showAlert('one', null, 'a', null, null, null, 1000);
    vi.advanceTimersByTime(500);
    // The first minimum ends at 1000 ms, this one at 1500 ms.
    dialogs.showAlert('two', null, 'b', null, null, null, 1000);
    dialogs.hideAlertById('a');
    dialogs.hideAlertById('b');
    // The clock stands at 900 ms, before either minimum, so both alerts are still there.
    vi.advanceTimersByTime(400);
    expect(alertIds()).toEqual(['a', 'b']);
    // At 1100 ms the first minimum has passed, and that releases both alerts, although the second
    // one's own time is not over.
    vi.advanceTimersByTime(200);
    expect(alertIds()).toEqual([]);
  });

  it('stay when they are shown again before they have gone', () => {
    vi.useFakeTimers();
    dialogs.showAlert('one', null, 'a', null, null, null, 1000);
    dialogs.hideAlertById('a');
    // Cancels the removal that was waiting; 5000 ms is well past both the minimum and the waiting
    // limit of 2000 ms.
    dialogs.showAlert('one', null, 'a', null, null, null, 1000);
    vi.advanceTimersByTime(5000);
    expect(alertIds()).toEqual(['a']);
  });

  it('take their timers with them, so that the next alert of the id stays', () => {
    vi.useFakeTimers();
    dialogs.showAlert('one', null, 'a', null, null, 300, 1000);
    dialogs.hideAlertById('a');
    // Ends the first alert while its automatic hiding and its delayed removal are both pending.
    // Neither may touch the second alert, which uses the same id.
    dialogs.hideAllAlerts();
    dialogs.showAlert('two', null, 'a');
    vi.advanceTimersByTime(5000);
    expect(alertIds()).toEqual(['a']);
  });

  it('leave at their time even before the minimum has passed', () => {
    vi.useFakeTimers();
    dialogs.showAlert('one', null, 'a', null, null, 300, 1000);
    vi.advanceTimersByTime(300);
    expect(alertIds()).toEqual([]);
  });
});

describe('confirms', () => {
  const press = async (id: string) => {
    // A question can appear a little after the call, as it first has to get the lock, so the
    // button is awaited.
    await vi.waitFor(() => expect(container.querySelector(`#${id}`)).not.toBeNull());
    container.querySelector<HTMLElement>(`#${id}`)?.click();
  };

  it('answer what was pressed, one after the other', async () => {
    const first = dialogs.showConfirm('Delete?', 'Vertex');
    const second = dialogs.showConfirm('Sure?');
    await vi.waitFor(() => expect(container.querySelector('#myModalLabel')?.textContent).toBe('Vertex'));
    // The second question is not in the document while the first is open.
    expect(container.querySelectorAll('dialog')).toHaveLength(1);
    await press('confirm-accept-button');
    expect(await first).toBe(true);
    await press('confirm-cancel-button');
    expect(await second).toBe(false);
    expect(container.childElementCount).toBe(0);
  });
});
