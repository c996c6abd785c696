import { checkThat, hasMethod, isAbsent, isPlainObject } from '../../kernel/checks';
import type { ActiveModelHandle } from '../../kernel/handles';
import type { Lifetime } from '../../kernel/lifetime';
import { PromiseLocker } from '../../kernel/locks';
import { getLogger } from '../../kernel/logging';
import { ownMember } from '../../kernel/objects';
import { createDeferred } from '../../kernel/promises';

/** Modes decide what the screen shows and what a gesture means. The empty name switches a level of them off. */
export interface Mode {
  getName(): Promise<string | undefined>;
}

export class ModeModel implements Mode {
  constructor(private readonly name: string) {}

  readonly getName = async (): Promise<string> => this.name;
}

/** One level of modes: it holds the current one. */
export type ModeHandle = ActiveModelHandle<Mode>;

/** What a mode switches on when it is entered and off when it is left. Its level waits for what it answers. */
export interface Activatable {
  activate?(): unknown;
  deactivate?(): unknown;
}

/** What each mode of a level switches on. */
export type ModeControllerMap = Readonly<Record<string, readonly Activatable[]>>;

function checkModeName(modeName: unknown, ruleOfAbsence = 'must be provided'): void {
  checkThat(!isAbsent(modeName), `modeName ${ruleOfAbsence}`);
  checkThat(typeof modeName === 'string', 'modeName must be a string');
  checkThat(modeName !== '', 'modeName must not be empty');
}

/** Sets the mode of the uppermost level. */
export class ApplicationModeController {
  constructor(private readonly applicationModeHandle: ModeHandle) {
    checkThat(!isAbsent(applicationModeHandle), 'applicationModeHandle must be provided');
    checkThat(
      hasMethod(applicationModeHandle, 'loadModel'),
      'applicationModeHandle must have a loadModel method',
    );
  }

  readonly setMode = async (modeName: string): Promise<void> => {
    checkModeName(modeName);
    await this.applicationModeHandle.loadModel(new ModeModel(modeName));
  };
}

/**
 * Sets the mode of a level that belongs to a mode of the level above, which switches it on and off as a whole. While
 * it is off, the mode that is set is only remembered.
 */
export class SubmodeController implements Activatable {
  private readonly noMode: Mode = new ModeModel('');
  private readonly firstMode = createDeferred();
  private initialName: string | undefined;
  private currentMode = this.noMode;

  constructor(private readonly submodeHandle: ModeHandle) {
    checkThat(!isAbsent(submodeHandle), 'submodeHandle must be provided and must not be null');
    checkThat(
      hasMethod(submodeHandle, 'loadModel'),
      'submodeHandle must be an object with a loadModel method',
    );
  }

  readonly setMode = async (modeName: string): Promise<void> => {
    checkModeName(modeName, 'must be provided and must not be null');
    this.initialName ??= modeName;
    this.currentMode = new ModeModel(modeName);
    this.firstMode.resolve();
    await this.show((shown) => (shown === this.noMode ? this.noMode : this.currentMode));
  };

  readonly activate = async (): Promise<void> => {
    await this.firstMode.promise;
    await this.show(() => this.currentMode);
  };

  readonly deactivate = (): Promise<void> => this.show(() => this.noMode);

  /** Sets the mode that was set first. */
  readonly resetToInitialState = async (): Promise<void> => {
    if (this.initialName === undefined) throw new Error('IllegalState: A initial state has not been ');
    await this.setMode(this.initialName);
  };

  private async show(choose: (shown: Mode) => Mode): Promise<void> {
    const { switched } = await this.change(choose);
    await switched;
  }

  /** Changes are decided one after the other, but none waits until the switch of the one before has ended. */
  private readonly change = new PromiseLocker('SubmodeController').liftToLocked(
    async (choose: (shown: Mode) => Mode): Promise<{ switched?: Promise<unknown> }> => {
      if (!(await this.submodeHandle.hasModel())) await this.submodeHandle.loadModel(this.noMode);
      const shown = (await this.submodeHandle.getModel()) ?? this.noMode;
      const next = choose(shown);
      const [shownName, nextName] = await Promise.all([shown.getName(), next.getName()]);
      return shownName === nextName ? {} : { switched: this.submodeHandle.loadModel(next) };
    },
  );
}

const logger = getLogger('ModeControllerManager');

/**
 * Follows one level: on every change of the mode it switches off what the former mode switched on, waits, and then
 * switches on what the new one lists. A controller must not wait for another change of the same level.
 */
export class ModeControllerManager {
  /** Some of the current mode's controllers are on, and some are not. */
  private isHalfSwitched = false;

  constructor(
    modeHandle: ModeHandle,
    private readonly modeControllerMap: ModeControllerMap,
    private currentModeName: string,
    lifetime: Lifetime,
  ) {
    checkThat(hasMethod(modeHandle, 'on'), 'applicationModeHandle must be provided and must be valid');
    checkThat(isControllerMap(modeControllerMap), 'modeControllerMap must be provided and must be valid');
    checkThat(typeof currentModeName === 'string', 'currentModeName must be a string');
    const switchTo = new PromiseLocker('ModeControllerManager').liftToLocked(this.switchTo);
    lifetime.on(modeHandle, 'model-changed', (_event, mode) => switchTo(mode));
  }

  private readonly switchTo = async (mode: Mode): Promise<void> => {
    logger.debug('Mode change started');
    try {
      const name = (await mode.getName()) ?? '';
      if (name === this.currentModeName && !this.isHalfSwitched) {
        logger.debug(`Mode change finished. New mode: ${name} is equal to current mode`);
        return;
      }
      const isRecovery = this.isHalfSwitched;
      this.isHalfSwitched = true;
      logger.debug(`Deactivating mode: ${this.currentModeName}`);
      const left = this.forEach(this.currentModeName, (controller) => controller.deactivate?.());
      // A controller that keeps failing must not hold the user in its mode.
      await (isRecovery ? left.catch(logger.error) : left);
      logger.debug(`Activating mode: ${name}`);
      this.currentModeName = name;
      await this.forEach(name, (controller) => controller.activate?.());
      this.isHalfSwitched = false;
      logger.debug('Mode change finished');
    } catch (error) {
      logger.debug('Mode change finished with an error');
      logger.error(error);
    }
  };

  /** Fails only once all have answered, so that none comes on during the next switch. */
  private async forEach(modeName: string, action: (controller: Activatable) => unknown): Promise<void> {
    const controllers = ownMember(this.modeControllerMap, modeName) as readonly Activatable[] | undefined;
    const answers = (controllers ?? []).map(async (controller) => action(controller));
    await Promise.allSettled(answers);
    await Promise.all(answers);
  }
}

const isControllerMap = (value: unknown): boolean =>
  isPlainObject(value) &&
  Object.keys(value).length > 0 &&
  Object.values(value).every(
    (controllers) =>
      Array.isArray(controllers) &&
      controllers.length > 0 &&
      controllers.every(
        (controller) => hasMethod(controller, 'activate') || hasMethod(controller, 'deactivate'),
      ),
  );
