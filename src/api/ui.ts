/*
 * Lets scripts add side bar buttons, make image icons and show popups and confirm dialogs. Each
 * operation pairs a check of its configuration with a run that relies on it. Buttons go to the
 * shared side bar group and both kinds of dialog to the shell's dialog controller; an icon from
 * addImage can be passed to addButton, which also takes other objects with the right methods.
 */
import { createSideBarButton, type SideBarIcon } from '../controls/side-bar-button';
import { checkThat, hasMethod, isAbsent, isFunction, isObject, isPlainObject } from '../kernel/checks';
import { IdGen } from '../kernel/ids';
import { getLogger, logFailure } from '../kernel/logging';
import type { ApiImageIcon, DialogTexts, PopupConfig, SideBarButtonConfig, UiApi } from './contract/ui';
import type { ApiRooms, ApiSharedParts } from './inputs';
import { createMember } from './members';
import { atOnce, createOperations, messageAfter, omissible } from './operations';

const logger = getLogger('SideBar');

/**
 * Doubles as the list of types that showPopup accepts; scripts say 'error' where the dialog
 * controller gets 'danger'.
 */
const alertTypes = { info: 'info', warning: 'warning', error: 'danger' } as const;
/** Milliseconds. A timer that is set for longer goes off at once. */
const longestTimeout = 2 ** 31 - 1;

/**
 * The methods are arrow fields, so each stays bound to its icon even when a script passes it on
 * detached. readIcon relies on getType and getUrl.
 */
class ImageIcon implements ApiImageIcon {
  readonly type = 'image';

  constructor(
    readonly name: string,
    readonly url: string,
  ) {}

  readonly getName = (): string => this.name;
  readonly getUrl = (): string => this.url;
  readonly getType = (): 'image' => this.type;
}

const checkConfig = (config: unknown): void =>
  checkThat(isPlainObject(config), 'config is mandatory. It has to be an object');

type TypeName = 'string' | 'boolean' | 'number';

const checkRequired = (name: string, value: unknown, type: TypeName): void =>
  checkThat(typeof value === type, `${name} has to be a ${type}`);

function checkOptional(name: string, value: unknown, type: TypeName): void {
  if (!isAbsent(value)) checkRequired(name, value, type);
}

function checkDialogTexts(config: DialogTexts): void {
  checkConfig(config);
  checkRequired('message', config.message, 'string');
  checkOptional('title', config.title, 'string');
}

/** Asks the icon now: one that failed while its button is drawn would stop the side bar from drawing any other. */
function readIcon(icon: object): SideBarIcon {
  // The answer is turned into text and kept. The side bar gets an object that returns the kept
  // text, so drawing the button doesn't call the script's icon again.
  const read = (method: string) => {
    checkThat(hasMethod(icon, method), `icon must have ${method} method`);
    return String(icon[method]!());
  };
  const type = read('getType');
  checkThat(type === 'image' || type === 'glyph', 'icon must be an image or a glyph');
  // An image needs getUrl and a glyph getUnicode; the other one isn't asked for, so an icon may
  // lack it.
  const content = read(type === 'image' ? 'getUrl' : 'getUnicode');
  return type === 'image'
    ? { getType: () => type, getUrl: () => content }
    : { getType: () => type, getUnicode: () => content };
}

export function createUiApi(
  { shell: { dialogController }, modes, lifetime }: Pick<ApiRooms, 'shell' | 'modes' | 'lifetime'>,
  { sideBarGroup }: Pick<ApiSharedParts, 'sideBarGroup'>,
): UiApi {
  const operationOf = (loggerName: string) => createOperations(loggerName, lifetime, atOnce);

  const addButton = operationOf('SideBar')({
    takes: 1,
    errback: omissible('errback has to be a function'),
    check(config) {
      checkConfig(config);
      checkOptional('title', config.title, 'string');
      checkOptional('headline', config.headline, 'string');
      checkThat(isAbsent(config.icon) || isObject(config.icon), 'icon has to be an object');
      checkThat(isFunction(config.onTapHandler), 'onTapHandler has to be a function');
    },
    run({ title, headline, icon, onTapHandler }: SideBarButtonConfig) {
      // Being async, it turns a throw of the handler into a rejection, so the catch below logs
      // both that and a rejected promise from the handler.
      const tellScript = async () => onTapHandler();
      const onTap = () => {
        // Not awaited: the handler starts without waiting for the mode to change, and a rejected
        // change doesn't hold it back.
        modes.mapModeController.setMode('featureInfo').catch(logFailure(logger, 'Closing the side bar'));
        tellScript().catch(logFailure(logger, 'The tap handler of a button'));
      };
      // Read before the button is added, so an icon that throws or has an unknown type leaves the
      // side bar unchanged.
      const ownIcon = isAbsent(icon) ? undefined : readIcon(icon);
      sideBarGroup.add(createSideBarButton(title ?? undefined, headline ?? undefined, ownIcon, onTap));
    },
    failure: messageAfter('InvalidState: Error while adding side bar button: '),
  });

  const addImage = operationOf('Icon')({
    takes: 1,
    check(config) {
      checkConfig(config);
      checkRequired('name', config.name, 'string');
      checkRequired('url', config.url, 'string');
    },
    // The url is taken as a path below the custom resources: 'well.png' becomes
    // 'resources/custom/well.png'.
    run: ({ name, url }: { name: string; url: string }) => ({
      icon: new ImageIcon(name, `resources/custom/${url}`),
    }),
  });

  const showPopup = operationOf('Popup')({
    takes: 1,
    check(config) {
      checkDialogTexts(config);
      checkOptional('type', config.type, 'string');
      // Looks at own keys only, so 'toString' is refused although alertTypes inherits it.
      checkThat(
        isAbsent(config.type) || Object.hasOwn(alertTypes, config.type),
        "type has to be one of supported values: 'info', 'warning' or 'error'",
      );
      checkOptional('isDismissible', config.isDismissible, 'boolean');
      checkOptional('timeout', config.timeout, 'number');
    },
    run({ message, title, type, isDismissible, timeout }: PopupConfig) {
      // Caps a long delay instead of refusing it: 3000000000 becomes 2147483647, while 5000 stays
      // as it is.
      const delay = isAbsent(timeout) ? undefined : Math.min(timeout, longestTimeout);
      dialogController.showAlert(message, title, IdGen(), type && alertTypes[type], isDismissible, delay);
    },
    failure: messageAfter('InvalidState: Error while showing popup: '),
  });

  const showConfirm = operationOf('Confirm')({
    takes: 1,
    check: checkDialogTexts,
    // Waits for the dialog's promise, so the script is answered only once that settles; showPopup
    // doesn't wait for its alert.
    run: async ({ message, title }: DialogTexts) => ({
      isConfirmed: await dialogController.showConfirm(message, title),
    }),
    failure: messageAfter('InvalidState: Error while showing confirm dialog: '),
  });

  return {
    icon: createMember('UI Icon', { addImage }),
    sidebar: createMember('UI SideBar', { addButton }),
    popup: createMember('UI Popup', { show: showPopup }),
    confirm: createMember('UI Confirm', { show: showConfirm }),
  };
}
