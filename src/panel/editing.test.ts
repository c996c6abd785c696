/*
 * Drives an editing panel through its real fields and buttons in a browser, and checks which edits
 * reach the commit and which are refused. The panel is built beside a read-only one on the same
 * data, so both work on the same pending changes. Text typed into an input goes through the view
 * model and the controller into the change handle of source "A", and a commit listener records
 * what is pending there. The copying of a picked file ends only when a test settles it, which lets
 * tests look at an acceptance that is still waiting.
 */
import { describe, expect, it, vi } from 'vitest';
import { BlobModel } from '../data';
import type { Properties } from '../geo';
import type { ControlInputs } from '../interaction/control';
import type { PlainObject } from '../kernel/checks';
import { I18n } from '../kernel/i18n';
import { createDeferred, nextTask } from '../kernel/promises';
import { createFieldHelpers, type FieldKind } from './attributes/field-kinds';
import { AttachmentFieldHelper } from './media/media-field-helpers';
import { monikerOfLayer, openPanel } from './panel.fixture';
import { connectLayout, createPanelModes } from './panel-modes';
import { createPanelParts } from './panel-parts';

/** As an edition would: with elements and inputs of its own. */
async function createEditingPanel(inputs: ControlInputs, section: Element) {
  const panelModes = await createPanelModes();
  const addElement = () => section.appendChild(document.createElement('div'));
  // Gives a field kind a plain text input, so tests can type any text into it, a wrong one
  // included. The title becomes the aria-label, by which the tests find the input.
  const withInput = (createHelper: FieldKind['createHelper']): FieldKind => ({
    template: `<input type="text" data-bind="value: value, disable: isReadOnly, attr: { 'aria-label': title }">`,
    createHelper,
  });
  const parts = createPanelParts(inputs, panelModes, {
    typePrefix: 'edit',
    showMode: 'fullscreen',
    elements: { panel: addElement(), photo: addElement(), video: addElement(), signature: addElement() },
    createFieldKinds({ media, ...lookup }) {
      const helpers = createFieldHelpers(lookup);
      return {
        text: withInput(helpers.text),
        number: withInput(helpers.number),
        date: withInput(helpers.date),
        datetime: withInput(helpers.datetime),
        time: withInput(helpers.time),
        enumeration: withInput(helpers.enumeration),
        attachment: {
          template: `<button data-bind="whenShown: metadata.onLoad, click: metadata.onClick, text: value() ? 'Attached' : 'Attach'"></button>`,
          // The button's text follows the value, so a test can press "Attach" only until a file is
          // recorded; after that the same button reads "Attached".
          createHelper: (asset) => AttachmentFieldHelper(asset, media, media.attachmentFieldController),
        },
      };
    },
  });
  // The view model starts with the counter and the accept and clear buttons switched off.
  parts.viewModel.showCounter();
  parts.viewModel.showAcceptClearButtons();
  connectLayout({ ...inputs, panelModes, viewModel: parts.viewModel });
  return parts;
}

/** Features of the source "A" in an editing panel, beside the read-only one. Their ids count from 1. */
async function edit(attributes: PlainObject, ...features: Properties[]) {
  // Must come first: the editing panel borrows this panel's inputs. Spreading them below replaces
  // a few services but keeps the same change handle provider, so edits of one panel are visible to
  // the other.
  const opened = await openPanel();
  // Stands for the copying of a picked file. Until a test resolves or rejects it, the attachment
  // stays a change under way.
  const copy = createDeferred();
  const alerts: string[] = [];
  const { shell, data } = opened.inputs;
  const inputs = {
    ...opened.inputs,
    shell: {
      ...shell,
      platform: { ...shell.platform, filePicker: { pickFile: async () => ({ url: 'picked.pdf' }) } },
      dialogController: { showAlert: (message: string) => alerts.push(message) },
      i18nCoreTranslator: new I18n({ Validation: { 'This field is required': 'Pole wymagane' } }),
      userInfoModelHandle: { getModel: async () => ({ getUsername: () => 'ann' }) },
    },
    data: { ...data, blobStore: { commit: () => copy.promise, get: async () => 'cached.pdf' } },
  } as unknown as ControlInputs;
  const { featureAttributesController: controller, viewModel } = await createEditingPanel(
    inputs,
    opened.element.parentElement!,
  );

  const changes = await data.featureSetChangeHandleProvider.getByMoniker(monikerOfLayer('A'));
  /** For each commit, what would be written of each feature. */
  const commits: Record<string, unknown>[] = [];
  // Takes a snapshot at the moment of the event and writes nothing. Features without a pending
  // chunk are left out, so { 1: { a: 1.5 } } also says that feature 2 was not changed.
  controller.on('commit', () => {
    const chunks = changes.getUpdatedFeatureChunks(changes.getCurrentRevision());
    commits.push(
      Object.fromEntries(chunks.map(({ featureId, chunk }) => [featureId, chunk.getProperties()])),
    );
  });
  const show = async (shower = controller, from = 0) => {
    // Ids are given before the slice, so a feature keeps its id whatever part is shown: with from
    // = 1 the first page is feature "2", not "1".
    const found = features.map((properties, index) =>
      opened.found('A', `${index + 1}`, properties, attributes),
    );
    await shower.showPanel(await Promise.all(found.slice(from)));
    await nextTask();
  };
  await show();

  // Looked up once, after the first showing, and used by the helpers below even after the panel
  // was hidden and shown again.
  const panel = document.querySelector<HTMLElement>('.active > .features-panel-view')!;
  const input = (name: string) => panel.querySelector<HTMLInputElement>(`input[aria-label="${name}"]`)!;
  return {
    ...{ controller, viewModel, commits, copy, alerts, show, input, readPanel: opened.panel },
    /** The input keeps the focus, and so its text. */
    type(name: string, text: string) {
      input(name).focus();
      // Selecting the old text first makes the new one replace it rather than add to it.
      input(name).select();
      // The browser treats this as typing: it fires input events, but the change event waits until
      // the field loses focus. Pressing Accept right after typing therefore tests that the view
      // model fetches the text itself.
      document.execCommand(text === '' ? 'delete' : 'insertText', false, text);
    },
    /** As on a device whose buttons take no focus. */
    async press(name: string) {
      const buttons = [...panel.querySelectorAll('button')];
      // The name must match whole: "Attach" does not find "Attached". The label goes before the
      // text, and a missing button throws here.
      buttons.find((button) => (button.ariaLabel ?? button.textContent) === name)!.click();
      await nextTask();
    },
    messages: () =>
      [...panel.querySelectorAll('.help-block:not(:empty)')].map(({ textContent }) => textContent),
    text: () => panel.textContent,
  };
}

/**
 * The limit is stored under the constraint's own name: limited('text', 'minLength', 2) gives
 * constraints [{ type: 'minLength', minLength: 2 }]. What is in "more", such as a format, lands on
 * the attribute and not on the constraint.
 */
const limited = (type: string, name: string, limit: unknown, more = {}) => ({
  type,
  constraints: [{ type: name, [name]: limit }],
  ...more,
});
const file = { type: 'attachment', contentType: 'application/pdf', serviceUrl: 'https://files.example' };

describe('accepting', () => {
  // Many right values sit exactly on the limit, since limits are inclusive. The tree has two
  // UTF-16 units but counts as one character. \p{L} needs a Unicode pattern, while \- is a syntax
  // error in one, so both ways of compiling must work. 9:59 against 10:00 fails if times are
  // compared as text. 10:29+01 is 09:29Z, one minute too early for 09:30Z.
  it.for<[PlainObject, wrong: string, message: string, right: string, stored: unknown]>([
    [{ type: 'text', isRequired: true }, ' ', 'Pole wymagane', 'a', 'a'],
    [limited('text', 'minLength', 2), '🌲', 'Value must have minimum length of 2 characters', 'ab', 'ab'],
    [limited('text', 'maxLength', 2), 'abc', 'Value must have maximum length of 2 characters', 'ab', 'ab'],
    [limited('text', 'regex', '^a+$'), 'ab', 'Value does not match pattern ^a+$', 'aa', 'aa'],
    [limited('text', 'regex', '^\\p{L}+$'), '9', 'Value does not match pattern ^\\p{L}+$', 'Łódź', 'Łódź'],
    [limited('text', 'regex', '^\\d\\-a$'), '1a', 'Value does not match pattern ^\\d\\-a$', '1-a', '1-a'],
    [
      { type: 'text', constraints: [{ type: 'regex', regex: '\\d', errorMessage: 'A digit!' }] },
      'a',
      'A digit!',
      'a1',
      'a1',
    ],
    [limited('number', 'minValue', 0), '-0.5', 'Value must be greater than or equal to 0', '0', 0],
    [limited('number', 'maxValue', '9'), '10', 'Value must be less than or equal to 9', '9.0', 9],
    [
      limited('date', 'minDate', '05.03.2024', { format: 'DD.MM.YYYY' }),
      '2024-03-04',
      'Date must be greater than or equal to 05.03.2024',
      '2024-03-05',
      '05.03.2024',
    ],
    [
      limited('date', 'maxDate', '2024-03-05'),
      '2024-03-06',
      'Date must be less than or equal to 2024-03-05',
      '2024-03-05',
      '2024-03-05',
    ],
    [
      limited('datetime', 'minDateTime', '2024-03-05T09:30Z'),
      '2024-03-05 10:29+01',
      'DateTime must be greater than or equal to 2024-03-05T09:30Z',
      '2024-03-05 10:30+01',
      '2024-03-05T09:30:00.000Z',
    ],
    [
      limited('datetime', 'maxDateTime', '2024-03-05T09:30', { format: 'D.M.YY H:m' }),
      '2024-03-05 09:30:01',
      'DateTime must be less than or equal to 2024-03-05T09:30',
      '2024-03-05 09:30',
      '5.3.24 9:30',
    ],
    [
      limited('time', 'minTime', '10:00'),
      '9:59',
      'Time must be greater than or equal to 10:00',
      '10:00:00',
      '10:00:00',
    ],
    [
      limited('time', 'maxTime', '9:30'),
      '10:00',
      'Time must be less than or equal to 9:30',
      '09:30',
      '09:30',
    ],
    [limited('number', 'minValue', 1), '1,5', 'Value must be a number, such as 1.5', '1.5', 1.5],
    [{ type: 'date' }, '2024-02-30', 'Value must be a date, such as 2024-12-31', '2024-02-29', '2024-02-29'],
    [
      { type: 'datetime', format: 'YYYY' },
      'noon',
      'Value must be a date and time, such as 2024-12-31 14:30',
      '2024-03-05 12:00',
      '2024',
    ],
    [{ type: 'time' }, '99:99', 'Value must be a time, such as 14:30', '23:59', '23:59'],
  ])('under %j refuses "%s" with "%s"', async ([attribute, wrong, message, right, stored]) => {
    const { type, press, messages, commits } = await edit({ a: attribute }, {});
    type('a', wrong);
    await press('Accept');
    // A refusal both shows its message and keeps the commit event from being sent.
    expect([messages(), commits]).toEqual([[message], []]);
    type('a', right);
    await press('Accept');
    // The message must go once the value is right. The commit holds the stored form, not the typed
    // one: "9.0" becomes the number 9, and under the format YYYY a whole date and time becomes
    // "2024".
    expect([messages(), commits]).toEqual([[], [{ 1: { a: stored } }]]);
  });

  it('lets pass what is empty and optional, read-only, stored in another form, or under an unreadable limit', async () => {
    // Only "emptied" is touched. Of the others, "locked" is too short but read-only, "stored" is
    // not in the default date form, "(" does not compile as a pattern, and "faulty" is required
    // and has no value, but its type is none of the kinds this panel creates.
    const { type, press, commits } = await edit(
      {
        emptied: limited('date', 'minDate', '2024-01-01'),
        locked: limited('text', 'minLength', 9, { isReadOnly: true, isRequired: true }),
        stored: { type: 'date' },
        unchecked: limited('text', 'regex', '('),
        faulty: { type: 'integer', isRequired: true },
      },
      { emptied: '2024-03-05', locked: 'a', stored: '05.03.2024', unchecked: 'a' },
    );
    type('emptied', '');
    await press('Accept');
    // An emptied field is committed as null, which passes the minDate limit although it is no
    // date.
    expect(commits).toEqual([{ 1: { emptied: null } }]);
  });

  it('names each untouched field that is required, also one without an input', async () => {
    const { press, messages, commits } = await edit(
      { name: { type: 'text', isRequired: true }, file: { ...file, isRequired: true } },
      {},
    );
    // A missing value is no error to show until the user accepts; only then are the messages
    // switched on.
    expect(messages()).toEqual([]);
    await press('Accept');
    expect([messages(), commits]).toEqual([['Pole wymagane', 'Pole wymagane'], []]);
  });

  it('turns back to a page whose edit breaks a rule', async () => {
    const { type, press, input, messages, commits } = await edit(
      { a: { type: 'number' } },
      { a: 1 },
      { a: 2 },
    );
    type('a', '1,5');
    await press('Next feature');
    // Pressed on page 2, which has nothing wrong. The refusal has to come from page 1, and the
    // panel must turn back to it with the text as it was typed.
    await press('Accept');
    expect([input('a').value, messages().length, commits]).toEqual(['1,5', 1, []]);
    type('a', '1.5');
    await press('Next feature');
    await press('Accept');
    expect(commits).toEqual([{ 1: { a: 1.5 } }]);
  });

  it('brings back a former page whose edit breaks a rule, since the commit would take it', async () => {
    const { type, press, input, show, controller, commits } = await edit(
      { a: { type: 'number' } },
      { a: 1 },
      { a: 2 },
    );
    type('a', '1,5');
    await controller.hidePanel();
    // Shows feature 2 alone, so the faulty edit belongs to a page that is no longer in the panel.
    // Its source is still shown, and a commit covers the pending edits of the whole source.
    await show(controller, 1);
    await press('Accept');
    expect([input('a').value, commits]).toEqual(['1,5', []]);
    type('a', '1.5');
    await press('Accept');
    expect(commits).toEqual([{ 1: { a: 1.5 } }]);
  });

  // The texts show that nothing is reformatted on the way: "-0.50" must not return as "-0.5". The
  // second row is refused although it has the stored format, because typed dates are read in one
  // form only.
  it.for<[PlainObject, wrong: string]>([
    [{ type: 'date' }, '25.03.2024'],
    [{ type: 'date', format: 'DD.MM.YYYY' }, '25.03.2024'],
    [limited('datetime', 'minDateTime', '2024-03-05T09:30'), '20240304T10'],
    [limited('number', 'minValue', 0), '-0.50'],
  ])('under %j refuses "%s" again, as it was typed, on each return to it', async ([attribute, wrong]) => {
    const { type, press, input, messages, controller, show, commits } = await edit({ a: attribute }, {}, {});
    const turnAndReturn = async () => {
      await press('Next feature');
      // The refused text and its message belong to their own page and must not appear on the next
      // one.
      expect([input('a').value, messages()]).toEqual(['', []]);
      await press('Previous feature');
    };
    const hideAndShow = () => controller.hidePanel().then(() => show());
    type('a', wrong);
    // Turning twice proves that the first return does not use up the remembered text.
    for (const comeBack of [turnAndReturn, turnAndReturn, hideAndShow]) {
      await comeBack();
      expect([input('a').value, messages().length]).toEqual([wrong, 1]);
    }
    await press('Accept');
    expect(commits).toEqual([]);
    await press('Clear');
    expect([input('a').value, messages()]).toEqual(['', []]);
  });

  it('commits nothing when the file that it waited for could not be copied', async () => {
    const { press, copy, commits, alerts, viewModel } = await edit({ file }, {});
    await press('Attach');
    await press('Accept');
    copy.reject(new Error('No space'));
    // A failed copy ends the waiting without an accept or a refuse event, so the end of
    // isAccepting is the only sign to wait for. The extra task gives a mistaken commit time to
    // show up.
    await vi.waitUntil(() => !viewModel.isAccepting());
    await nextTask();
    expect([alerts.length, commits]).toEqual([1, []]);
  });
});

describe('edits', () => {
  // Two of these store something else than what is typed: "Broken" is stored as "b", and "by" is
  // filled with the login name "ann" unless the user types a value.
  const attributes = {
    name: { type: 'text' },
    state: { type: 'enumeration', enumerationItems: [{ attributeValue: 'b', title: 'Broken' }] },
    by: { type: 'text', autoFill: { type: 'login' } },
    file,
  };

  it('survive paging and reach the commit, each on its own feature and in its stored form', async () => {
    const { type, press, input, copy, commits, text } = await edit(
      attributes,
      { by: 'eve' },
      { by: 'eve' },
      {},
    );
    // The copying starts here and stays open while the pages are turned, so its result must later
    // find feature 1 and not the page then shown.
    await press('Attach');
    type('by', 'bob');
    type('name', 'Oak');
    await press('Next feature');
    // What is stored, typed anew, is no change of the feature, and still the user's word.
    type('by', 'eve');
    await press('Next feature');
    type('state', 'Broken');
    await press('Previous feature');
    expect(input('by').value).toBe('eve');
    await press('Previous feature');
    expect([input('name').value, input('by').value]).toEqual(['Oak', 'bob']);

    await press('Accept');
    // The second press overtakes the first, so the two end in a single commit, and in none while
    // the file is still being copied.
    await press('Accept');
    expect(commits).toEqual([]);
    copy.resolve();
    // Feature 2 is absent because "eve" equals what it has stored. On feature 3 nobody typed "by",
    // so it got the login name.
    await expect
      .poll(() => commits)
      .toEqual([{ 1: { name: 'Oak', by: 'bob', file: expect.any(String) }, 3: { state: 'b', by: 'ann' } }]);
    expect(BlobModel.parse((commits[0]![1] as Properties).file).toAsset()).toMatchObject({
      serviceUrl: file.serviceUrl,
    });
    expect(text()).toContain('Attached');
  });

  it('outlast the hiding of their panel, but not its clear button', async () => {
    const { type, press, input, show, controller, viewModel, readPanel } = await edit(attributes, {
      name: 'Elm',
    });
    expect([viewModel.isFullScreenMode(), readPanel.getLayout()]).toEqual([true, 'hidden']);
    type('by', 'bob');
    type('name', 'Oak');
    await controller.hidePanel();
    await show();
    expect([input('name').value, input('by').value]).toEqual(['Oak', 'bob']);
    type('name', 'Ash');
    // "Ash" is still only in the input at this point. Clearing first lets it arrive and then drops
    // it, or it would come back as an edit afterwards.
    await press('Clear');
    // The name returns to its stored value. "by" has none, so it is filled with the login name
    // again.
    expect([input('name').value, input('by').value]).toEqual(['Elm', 'ann']);
  });

  it('outlast the closing of the read-only panel, and can go on after it', async () => {
    const { type, press, show, controller, commits, readPanel } = await edit(
      { name: { type: 'text' } },
      {},
      {},
    );
    // Shows the same features in the read-only panel and closes it. That panel withdraws only its
    // own share of the source, so edits made through the other controller must remain.
    const lookAndClose = async () => {
      await show((await readPanel.prepare()).featureAttributesController);
      await readPanel.featureAttributesController.hidePanel();
    };
    type('name', 'Oak');
    await controller.hidePanel();
    await lookAndClose();
    await show();
    // This time the editing panel has been shown again before the other one closes, and its pages
    // must still take edits.
    await lookAndClose();
    await press('Next feature');
    type('name', 'Ash');
    await press('Accept');
    expect(commits).toEqual([{ 1: { name: 'Oak' }, 2: { name: 'Ash' } }]);
  });

  it('stay when Escape leaves their field, and only the next one is for the panel', async () => {
    const { type, input, viewModel } = await edit(attributes, {});
    // Sent to whatever has the focus at the time: first the input, later the element that is left
    // with it. It must bubble to reach listeners further up.
    const pressEscape = () =>
      document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    type('name', 'Oak');
    pressEscape();
    await nextTask();
    expect([document.activeElement === input('name'), input('name').value]).toEqual([false, 'Oak']);
    expect(viewModel.isFullScreenMode()).toBe(true);
    pressEscape();
    // Leaving the full screen is a mode change that takes some time, hence the polling.
    await expect.poll(viewModel.isFullScreenMode).toBe(false);
  });
});
