/*
 * Drives the whole start as a user would, through the page's own fields and buttons, against a
 * configuration service played by a stubbed fetch. Each test changes the shared answers, settings
 * or network flag, opens the page, and then compares the screen in front with what it expects.
 * Opening the page a second time within a test stands for a restart, since the storages outlive
 * it. The map itself is replaced by a recorder that notes each load and renders the side bar
 * buttons, so that tests can press them. The shared state is built anew before each test.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { PlainObject } from '../kernel/checks';
import { Lifetime } from '../kernel/lifetime';
import { type ApplicationContext, createStartUp, type StartParts } from './index';
import type { TextStorage } from './service/offline-copy';

const address = 'https://maps.example/service';
/**
 * The start finds its screens by these ids, and front() reads the "active" class that the bindings
 * set, so both have to stay in step with the screens.
 */
const page = `
<section class="mapSection">
  <div id="map"></div>
  <div id="startScreenView" class="skipReload" data-bind="css: { active: isVisible }"></div>
  <div id="signInScreenView" class="skipReload" data-bind="css: { active: isVisible }"></div>
  <div id="configurationListView" class="skipReload" data-bind="css: { active: isVisible }"></div>
  <div id="eulaView" class="skipReload" data-bind="css: { active: isVisible }"></div>
  <div id="bootstrapDialogContainer" class="skipReload"></div>
  <div id="maskWithLoader" class="skipReload"></div>
  <div id="connection-error-view" class="skipReload" data-bind="visible: isVisible, css: { active: isVisible }"></div>
  <div id="change-configuration-view" class="skipReload" data-bind="visible: isVisible, css: { active: isVisible }"></div>
</section>`;

type Answer = {
  status?: number;
  body?: unknown;
  isOffline?: boolean;
  isSilent?: boolean;
  /** What happens before it comes. */
  meanwhile?: () => Promise<void>;
};

/** The configuration service by the last part of its paths. */
let answers: Record<string, Answer>;
/**
 * Holds the paths asked of the service, in order. Settings and text files are answered before the
 * recording and do not appear here.
 */
let requests: string[];
let settings: PlainObject;
let isOnline: boolean;
/**
 * Stands in for the device's secure storage. It lives outside open(), so its entries survive a
 * restart within a test.
 */
let secureEntries: Map<string, string>;
let lifetime: Lifetime;
const hideSplash = vi.fn();
const exitApp = vi.fn();
const startCustomization = vi.fn<(version: string) => Promise<unknown>[]>();
/**
 * One record for each load of a map. Tests use it to compare the documents, the shared parts and
 * which lifetimes have ended.
 */
let loads: { document: PlainObject; parts: StartParts; lifetime: Lifetime }[];
let closings: number;

beforeEach(() => {
  localStorage.clear();
  // The accepted version equals the one in the stubbed Eula.json, so the agreement does not come
  // up. The first test clears the storage to see it.
  localStorage.setItem('eulaAccepted', 'true');
  localStorage.setItem('eulaVersion', '1');
  answers = {
    validate: { body: { version: '1' } },
    authenticate: { body: { token: 'secret token' } },
    configurationsMetadata: {
      body: [
        { configurationId: 'trees', name: 'Trees' },
        { configurationId: 'roads', name: 'Roads' },
      ],
    },
    configuration: { body: { appName: 'loaded' } },
    signout: { body: {} },
  };
  requests = [];
  isOnline = true;
  secureEntries = new Map();
  loads = [];
  closings = 0;
  settings = {
    isEulaSkipped: false,
    isLoginSkipped: false,
    isServerConfigurationSkipped: false,
    userConfiguration: { configurationServiceUrl: `${address}/demo`, username: 'demo', password: 'demo' },
  };
  // An empty list means that there is no script to wait for. The reset also drops a one-time
  // implementation that an earlier test may have left unused.
  startCustomization.mockReset().mockReturnValue([]);
  for (const mock of [hideSplash, exitApp]) mock.mockReset();
  vi.stubGlobal('fetch', answer);
  for (const level of ['warn', 'error', 'debug', 'info'] as const) vi.spyOn(console, level).mockReturnValue();
});

afterEach(() => {
  // The variable holds the latest lifetime alone, since open() overwrites it. A test that opens
  // the page twice therefore has to end the first lifetime itself.
  lifetime.end();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

async function answer(path: string): Promise<Response> {
  const json = (body: unknown, status = 200) =>
    new Response(JSON.stringify(body), { status, headers: { 'content-type': 'application/json' } });
  // The settings and texts come before the check of the network flag, so they load offline too, as
  // files shipped with the app would.
  if (path === 'data/dev_config.json') return json(settings);
  if (path === 'nls/root/Eula.json') return json({ Platform: { android: { version: 1, text: 'Agree' } } });
  if (path.startsWith('nls/')) return json({});
  requests.push(path);
  // The last part of the path picks the answer: ".../service/validate" takes answers.validate. A
  // path without an entry makes the destructuring throw, which reaches the caller as a failed
  // request.
  const {
    status = 200,
    body,
    isOffline,
    isSilent,
    meanwhile,
  } = answers[path.slice(path.lastIndexOf('/') + 1)]!;
  // This runs before the network check, so what happens meanwhile can still decide how the request
  // ends.
  await meanwhile?.();
  // A TypeError is what the real fetch rejects with when there is no connection.
  if (isOffline || !isOnline) throw new TypeError('Failed to fetch');
  // The promise never settles, so only a time limit on the caller's side can end the wait.
  if (isSilent) return new Promise(() => {});
  return json(body, status);
}

/** Opens the page as on a device that keeps what it has stored. */
async function open(): Promise<void> {
  lifetime = new Lifetime();
  document.body.innerHTML = page;
  const secureStorage: TextStorage = {
    setItem: async (key, value) => secureEntries.set(key, value),
    getItem: async (key) => secureEntries.get(key),
    removeItem: async (key) => secureEntries.delete(key),
  };
  // Backed by the page's localStorage, so that tests can prepare and inspect the same entries
  // directly. A missing key gives undefined here, where localStorage gives null.
  const asyncStorage: TextStorage = {
    setItem: async (key, value) => localStorage.setItem(key, value),
    getItem: async (key) => localStorage.getItem(key) ?? undefined,
    removeItem: async (key) => localStorage.removeItem(key),
  };
  const platform = {
    devicePlugin: { uuid: 'device', platform: 'Android' },
    platformProvider: { getPlatform: () => 'android' },
    navigator: { app: { exitApp } },
    networkConnectionStatusProvider: { isOnline: () => isOnline },
    localStorage,
    asyncStorage,
    secureStorage,
  };
  // Resolves once the start has something to show. Tests rely on this when they check front()
  // directly after open() without polling.
  await createStartUp<string>({
    lifetime,
    device: { splashscreen: { hide: hideSplash }, ready: Promise.resolve(platform) } as never,
    // A plain button is enough for the tests: its title attribute carries the headline, and its
    // hidden property tells whether the view model has shown or hidden it.
    createSideBarButton: (title, headline, _icon, onTapHandler) => {
      const button = Object.assign(document.createElement('button'), { textContent: title, title: headline });
      button.onclick = onTapHandler as () => void;
      const viewModel = {
        setHeadline: (text: string) => Object.assign(button, { title: text }),
        show: () => Object.assign(button, { hidden: false }),
        hide: () => Object.assign(button, { hidden: true }),
      };
      return { render: (element) => element.append(button), viewModel };
    },
    loadApplication: async (document, parts, contextLifetime): Promise<ApplicationContext<string>> => {
      // The record is added before the version below is built from the count, so the first load
      // reports "API 1" and the second "API 2".
      loads.push({ document, parts, lifetime: contextLifetime });
      // The buttons land inside the map element, in the order of the list. "#map button" is
      // therefore the way to the configurations and "#map button + button" the sign-out.
      for (const plugin of parts.startSideBarPlugins) plugin.render(find('#map'));
      const closeAllDatabases = async () => closings++;
      return {
        webgisApplication: { run: () => {}, getReadyPromise: async () => {} },
        addControls: async () => {},
        jzt: { version: `API ${loads.length}` },
        offline: { dbManager: { closeAllDatabases } },
      };
    },
    prepareApplication: () => {},
    startCustomization,
  });
}

const find = <E extends HTMLElement>(selector: string): E => document.querySelector<E>(selector)!;

/** What the user sees in front: the screen's id with its error, or "map". */
function front(): string {
  // The two views for a lost connection and a changed configuration are looked up before these
  // screens, so they win when one of them is active at the same time.
  const screens = ['#eulaView', '#configurationListView', '#signInScreenView', '#startScreenView'];
  const shown = ['#connection-error-view', '#change-configuration-view', ...screens].find((selector) =>
    find(selector).classList.contains('active'),
  );
  // A visible mask hides whatever screen is active below it, so it is reported first. Polling
  // tests thereby wait until the work behind it is over.
  if (document.querySelector('#maskWithLoader > .mask')?.checkVisibility()) return 'mask';
  if (shown === undefined) return 'map';
  const error = document.querySelector<HTMLElement>(`${shown} [role=alert]`);
  // An alert that is in the page but not displayed counts as no error. With one the result reads
  // "signInScreenView: App initialization failed", without one just "signInScreenView".
  const message = error !== null && error.style.display !== 'none' ? error.textContent : '';
  return [shown.slice(1), message].filter(Boolean).join(': ');
}
/**
 * Steps of the start are asynchronous, so this asks again until the screen matches or the time for
 * polling runs out.
 */
const expectFront = (text: string) => expect.poll(front).toBe(text);

function type(selector: string, text: string): void {
  find<HTMLInputElement>(selector).value = text;
  // Setting a value from a script fires no event, so without this one the screen's model would not
  // learn of the text.
  find(selector).dispatchEvent(new Event('input'));
}
const press = (selector: string) => find(selector).click();
const pressConfiguration = (index: number) =>
  document.querySelectorAll<HTMLElement>('#configurationListView li button')[index]!.click();

async function goTo(service: string): Promise<void> {
  type('#configuration-url', service);
  press('#startScreenView [type=submit]');
  await expectFront('signInScreenView');
}

function signIn(username = 'anna', password = 'rain'): void {
  type('#sign-in-username', username);
  type('#sign-in-password', password);
  press('#signInScreenView [type=submit]');
}

/**
 * Takes the long way with two configurations on offer and picks the first, "Trees". Later starts
 * in the same test then find a remembered service, user and configuration.
 */
async function openMap(): Promise<void> {
  await open();
  await goTo(address);
  signIn();
  await expectFront('configurationListView');
  pressConfiguration(0);
  await expectFront('map');
}

test('the first start leads from the agreement to the map', async () => {
  localStorage.clear();
  await open();
  expect(front()).toBe('eulaView');
  expect(hideSplash).toHaveBeenCalledOnce();
  press('[aria-label=Reject]');
  // The mocked exit leaves the page open, which lets the same test go on and accept.
  await expect.poll(() => exitApp.mock.calls.length).toBe(1);
  press('[aria-label=Accept]');
  await expectFront('startScreenView');
  // Capitals and a closing slash have to be accepted. The last expectation of this test shows that
  // requests keep the spelling as typed.
  await goTo('HTTPS://maps.example/service/');
  signIn();
  await expectFront('configurationListView');
  expect(find('#configurationListView ul').textContent.split(/\s+/).filter(Boolean)).toEqual([
    'Trees',
    'Roads',
  ]);
  pressConfiguration(1);
  await expectFront('map');
  expect(loads[0]!.document).toEqual({ appName: 'loaded' });
  expect(startCustomization).toHaveBeenCalledExactlyOnceWith('API 1');
  expect([...document.querySelectorAll<HTMLElement>('#map button')].map(({ title }) => title)).toEqual([
    'Current: Roads',
    'Logged in as: anna',
  ]);
  expect(requests.every((path) => path.startsWith('HTTPS://maps.example/service/'))).toBe(true);
});

test('a remembered user starts again with a password alone, also without a network', async () => {
  await openMap();
  lifetime.end();
  // From here on each request to the service fails, so the right password, the refusal of the
  // wrong one and the loaded document must all come from what the device has stored.
  isOnline = false;
  await open();
  expect(front()).toBe('signInScreenView');
  expect(find<HTMLInputElement>('#sign-in-username').value).toBe('anna');
  signIn('anna', 'wind');
  await expectFront(
    'signInScreenView: Your login and/or password are incorrect. Please try again or contact administrator',
  );
  signIn();
  await expectFront('map');
  expect(loads[1]!.document).toEqual({ appName: 'loaded' });
});

test('where the service stays silent, a remembered user is not kept waiting and can go on offline', async () => {
  await openMap();
  lifetime.end();
  answers.validate = { isSilent: true };
  // Installed before the page opens, so that the time limit of the start is set on the fake clock.
  // Just the two timer functions are replaced; promises go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const opened = open();
  // The clock may move only after the request is on its way. Moved earlier, it could pass before
  // the limit has been set, and the start would hang on the silent answer.
  await expect.poll(() => requests.at(-1)).toBe(`${address}/validate`);
  vi.advanceTimersByTime(5000);
  vi.useRealTimers();
  await opened;
  expect(hideSplash).toHaveBeenCalledTimes(2);
  expect(front()).toBe('signInScreenView');
  isOnline = false;
  signIn();
  await expectFront('map');
});

test('a known service that cannot be reached is not taken for a wrong address', async () => {
  await openMap();
  lifetime.end();
  answers.validate = { isOffline: true };
  await open();
  // An address typed for the first time gets the message about an invalid URL for the same fault,
  // as the table of failures further down shows.
  expect(front()).toBe('startScreenView: Server communication error');
  expect(find<HTMLInputElement>('#configuration-url').value).toBe(address);
  press('#startScreenView [type=submit]');
  await expectFront('startScreenView: Server communication error');
});

test('another configuration takes the place of the first, of which nothing lives on', async () => {
  await openMap();
  // A mark on the element itself. That it is gone after the second load proves that the element
  // was replaced or reset and not merely drawn over.
  find('#map').dataset.note = 'from the first map';
  press('#map button');
  await expectFront('configurationListView');
  // Opening the list does not end the running map. It ends only when another configuration is
  // loaded, as the pair of flags below shows.
  expect(loads[0]!.lifetime.hasEnded).toBe(false);
  pressConfiguration(1);
  await expectFront('map');
  expect(loads.map((load) => load.lifetime.hasEnded)).toEqual([true, false]);
  expect(closings).toBe(1);
  expect(find('#map').dataset.note).toBeUndefined();
  // toBe compares identity: both loads get the very same parts, so these must not be tied to the
  // lifetime of a single map.
  expect(loads[1]!.parts).toBe(loads[0]!.parts);
  expect(startCustomization.mock.lastCall).toEqual(['API 2']);
});

describe('a service that fails is told on the screen in front, and the user can go on', () => {
  const refused = 'Your login and/or password are incorrect. Please try again or contact administrator';
  const broken: [string, Answer][] = [
    ['is down', { isOffline: true }],
    ['answers 500', { status: 500 }],
    ['answers 400', { status: 400 }],
    ['answers nonsense', { body: 'Welcome to our guest network' }],
  ];
  // The four texts of each path follow the order of the faults in "broken", since the cases are
  // joined by index. A new fault needs a new text in each list.
  const expected: Record<string, string[]> = {
    validate: [
      'startScreenView: The provided URL is invalid, it must be a valid either HTTP or HTTPS URL',
      'startScreenView: Server communication error',
      'startScreenView: The provided URL is invalid, it must be a valid either HTTP or HTTPS URL',
      // Whatever answers at the address may be a service; the sign-in will tell.
      'signInScreenView',
    ],
    authenticate: [
      'signInScreenView: Server communication error',
      'signInScreenView: Server communication error',
      `signInScreenView: ${refused}`,
      'signInScreenView: App initialization failed',
    ],
    configuration: [
      'configurationListView: Server communication error',
      'configurationListView: Server communication error',
      'configurationListView: No or invalid configuration',
      'configurationListView: App initialization failed',
    ],
  };
  // Four faults on three paths make twelve cases.
  const cases = broken.flatMap(([name, fault], index) =>
    Object.entries(expected).map(([path, fronts]) => [path, name, fault, fronts[index]!] as const),
  );

  test.each(cases)('/%s %s', async (path, _name, fault, text) => {
    const sound = answers[path]!;
    await open();
    // The fault is set after the page has opened, and the sound answer is put back later to show
    // that the same screen lets the user go on.
    answers[path] = fault;
    const steps: Record<string, () => unknown> = {
      startScreenView: () => {
        type('#configuration-url', address);
        press('#startScreenView [type=submit]');
      },
      signInScreenView: () => signIn(),
      configurationListView: () => pressConfiguration(0),
      map: () => {},
    };
    // Does what the screen in front asks for until the wanted one appears. The id before the colon
    // picks the step, so a screen with an error is simply tried again. The longest way, from the
    // address to the map, takes three steps; the limit of four keeps a start that makes no
    // progress from looping forever.
    const goOnUntil = async (last: string) => {
      for (let count = 0; count < 4 && front() !== last; count++) {
        steps[front().split(':')[0]!]!();
        await expect.poll(front).not.toBe('mask');
      }
      expect(front()).toBe(last);
    };
    await goOnUntil(text);
    answers[path] = sound;
    await goOnUntil('map');
  });
});

test('a customization script that fails keeps the user from the map', async () => {
  // The rejected promise is created only when the start calls the mock. Created earlier, it would
  // be reported as unhandled before anyone waits for it.
  startCustomization.mockImplementationOnce(() => [Promise.reject(new Error('from the script'))]);
  // A single configuration is loaded without showing the list, so the failure appears on the
  // sign-in screen, and the button that leads to the configurations is hidden at the end.
  answers.configurationsMetadata = { body: [{ configurationId: 'trees', name: 'Trees' }] };
  await open();
  await goTo(address);
  signIn();
  await expectFront('signInScreenView: App initialization failed');
  signIn();
  await expectFront('map');
  expect(find('#map button').hidden).toBe(true);
});

test('signing out leads to the sign-in, and after a demo to the start', async () => {
  await openMap();
  press('#map button + button');
  await expectFront('signInScreenView');
  expect(find<HTMLInputElement>('#sign-in-username').value).toBe('anna');
  // The request is polled for, because the sign-in screen may be in front before the service has
  // been told.
  await expect.poll(() => requests.at(-1)).toBe(`${address}/signout`);
  expect(secureEntries.size).toBe(0);

  press('#signInScreenView .way-back');
  await expectFront('startScreenView');
  expect(find<HTMLInputElement>('#configuration-url').value).toBe(address);
  // This way opens the demo without a sign-in. Leaving it must go to the start screen and leave no
  // service address stored.
  press('#startScreenView .way-on');
  await expectFront('configurationListView');
  press('#configurationListView .way-back');
  await expectFront('startScreenView');
  expect(localStorage.getItem('configurationUrl')).toBeNull();
});

describe('a user who is signed out during a load meets the screen of the sign-out, and can go on', () => {
  // Looks up the latest load when it is called, not when it is defined, so it signs out from
  // whichever map was loaded last.
  const signOut = () => loads.at(-1)!.parts.signOutController.signOut();

  test.each(['configurationsMetadata', 'configuration'])(
    "by the former map's script, while another configuration waits for /%s",
    async (path) => {
      await openMap();
      // The sign-out happens while this very request is waiting, so the answer arrives for a user
      // who is already gone.
      answers[path]!.meanwhile = signOut;
      press('#map button');
      await expect.poll(front).not.toBe('mask');
      // With the list's own request interrupted, the sign-in comes at once. With the other path
      // the list still appears, and a configuration has to be pressed to send the interrupted
      // request.
      if (front() === 'configurationListView') pressConfiguration(1);
      await expectFront('signInScreenView');
      // Without this the next way to the map would be signed out again in the same place.
      delete answers[path]!.meanwhile;
      signIn();
      await expectFront('configurationListView');
      pressConfiguration(1);
      await expectFront('map');
    },
  );

  test.each(['answers', 'fails'])('by a script that %s then, after a skipped sign-in', async (outcome) => {
    settings.isLoginSkipped = true;
    answers.configurationsMetadata = { body: [{ configurationId: 'trees', name: 'Trees' }] };
    // The script signs out before it settles, so its load is overtaken in both cases. A failure
    // that comes after the sign-out must not change the screen: both outcomes end at the start.
    startCustomization.mockImplementationOnce(() => [
      signOut().then(() => (outcome === 'fails' ? Promise.reject(new Error('from the script')) : undefined)),
    ]);
    await open();
    expect(front()).toBe('startScreenView');
    press('#startScreenView .way-on');
    await expectFront('map');
  });
});

test('the same address in other letters keeps the user and the copy; another one forgets the user', async () => {
  await openMap();
  lifetime.end();
  answers.validate = { status: 500 };
  await open();
  expect(front()).toBe('startScreenView: Server communication error');
  answers.validate = { body: { version: '1' } };
  // The address differs only in its capitals, so it counts as the same service: the user and the
  // stored configuration stay, and so does the first spelling of the address.
  await goTo(address.toUpperCase());
  expect(find<HTMLInputElement>('#sign-in-username').value).toBe('anna');
  expect(localStorage.getItem('serviceUri')).toBe(address);
  expect(localStorage.getItem('configuration')).not.toBeNull();

  press('#signInScreenView .way-back');
  await expectFront('startScreenView');
  await goTo(`${address}/other`);
  // A longer path on the same host is another service, so nothing of the former user may be
  // offered there.
  expect(find<HTMLInputElement>('#sign-in-username').value).toBe('');
  expect(localStorage.getItem('userInfos')).toBeNull();
});

describe('a deployment that skips', () => {
  test('the sign-in opens the demo, or tells that there is no connection', async () => {
    settings.isLoginSkipped = true;
    answers.configurationsMetadata = { body: [{ configurationId: 'trees', name: 'Trees' }] };
    await open();
    expect(front()).toBe('map');
    expect(find('#map button + button').hidden).toBe(true);
    lifetime.end();
    answers.configuration = { status: 500 };
    await open();
    // The "s" flag lets the dot match line breaks, since the view's message may span several
    // lines.
    expect(front()).toMatch(/^connection-error-view: .*Unable to connect/s);
  });

  test('the address asks for the user of its own service', async () => {
    settings.isServerConfigurationSkipped = true;
    await open();
    expect(front()).toBe('signInScreenView');
    expect(document.querySelector('#signInScreenView .way-back')).toBeNull();
    signIn();
    await expectFront('configurationListView');
    // The address comes from the settings' userConfiguration, and the missing way back keeps the
    // user from a screen that this deployment leaves out.
    expect(requests[0]).toBe(`${address}/demo/validate`);
  });
});

test('settings that lack a flag stop the start with the reason', async () => {
  delete settings.isLoginSkipped;
  await expect(open()).rejects.toThrow('InvalidArgument: isLoginSkipped must be provided');
  // The start stops before the first screen, so the splash screen stays.
  expect(hideSplash).not.toHaveBeenCalled();
});
