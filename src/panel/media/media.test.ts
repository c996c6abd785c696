/*
 * Drives the media fields in a browser, from the field's button through the preview screens down
 * to the content of the stored files. For this openField mocks the downloads, starts the browser's
 * bridge and platform, and renders one attribute in a panel. The tests then tap, press and leave,
 * and compare what the panel reported in changes, what the dialogs said in alerts and which file
 * the field holds. A spy or a picked file has to be in place before the step that meets it. The
 * page is shared, so listeners, elements and spies are undone when a test ends.
 */
import { fromEvent } from 'rxjs';
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { BlobModel } from '../../data';
import { createDataContext } from '../../data/data.fixture';
import { createBrowserBridge } from '../../device/browser/browser-bridge';
import { createPlatform } from '../../device/platform';
import type { ControlInputs } from '../../interaction/control';
import { I18n } from '../../kernel/i18n';
import { IdGen } from '../../kernel/ids';
import { Lifetime } from '../../kernel/lifetime';
import { createDeferred } from '../../kernel/promises';
import { ko } from '../../view/kit';
import { pageElement } from '../../view/page-element';
import { AttributesPanel, type AttributesWithMetadata } from '../attributes/attributes-panel';
import { type AttributeAsset, TextFieldHelper } from '../attributes/field-helpers';
import type { FieldKind, MediaType } from '../attributes/field-kinds';
import { addPanelPage } from '../panel.fixture';
import { createPanelModes } from '../panel-modes';
import { createMedia } from '.';
import type { MediaField } from './blob-attribute';
import { type AudioFieldHelper, PhotoFieldHelper } from './media-field-helpers';
import { createReadMediaKinds } from './media-kinds';
import { SignatureCanvas } from './signature-canvas';

/**
 * The service and version differ from those of the field's own record, so a test can tell whether
 * a new blob took them from the former reference or from the attribute.
 */
const referenceTo = (contentType: string) =>
  JSON.stringify(new BlobModel(null, { contentType }, 'https://former.example', '7').toAsset());

interface Options {
  /** How the field's screen opens in a panel that edits. */
  readonly editMode?: string;
  readonly asset?: Partial<AttributeAsset>;
  readonly download?: () => Promise<Response>;
}

/** One media field on the browser's bridge. Every download brings "stored". */
async function openField(type: MediaType, value: unknown, { editMode, asset, download }: Options = {}) {
  // Replaced before the panel exists, since rendering already starts the download. The default
  // makes a new Response for each call, because a body can be read only once.
  const fetched = vi
    .spyOn(window, 'fetch')
    .mockImplementation(download ?? (async () => new Response('stored')));
  const deviceLifetime = new Lifetime();
  onTestFinished(() => deviceLifetime.end());
  const bridge = createBrowserBridge(`${location.origin}/${IdGen()}/bridge.js`);
  bridge.splashscreen.hide();
  const { ready } = createPlatform({ lifetime: deviceLifetime, bridge });
  // Sent after createPlatform was called: a DOM event is not kept for listeners that are added
  // later.
  document.dispatchEvent(new Event('deviceready'));
  const platform = await ready;
  const configurations = [{ id: 'client', cameraDevice: { quality: 80 } }];
  const context = createDataContext({ configurations }, { platform });

  const holder = addPanelPage();
  // Only the message is kept, without title or id. With empty dictionaries the English keys come
  // through unchanged, so the tests can compare whole sentences.
  const alerts: string[] = [];
  const dialogController = { showAlert: (message: string) => alerts.push(message) };
  const shell = { platform, dialogController, i18nControlsTranslator: new I18n({}) };
  const backButtonEventStream = fromEvent(document, 'backbutton');
  const panelModes = await createPanelModes();
  await panelModes.featurePanelModeController.setMode('halfscreen');
  const media = createMedia(
    { ...context, shell, backButtonEventStream } as unknown as ControlInputs,
    panelModes,
    {
      photo: pageElement('read-photo-preview'),
      video: pageElement('read-video-preview'),
      signature: pageElement('read-signature-preview'),
    },
  );

  let kind: FieldKind = createReadMediaKinds(media)[type];
  // The template stays that of the reading panel; only the helper changes, now with different
  // modes for read-only and editable attributes. For a video this also swaps the handler: a tap
  // opens the screen instead of playing at once.
  if (editMode && type !== 'audio' && type !== 'attachment') {
    const { insertPhoto } = media[`${type}FieldController`];
    const modes = { readonlyMode: 'readonly', editMode };
    kind = { ...kind, createHelper: (own) => PhotoFieldHelper(own, media, insertPhoto, modes) };
  }
  // The asset is spread last, so a test can override any of these, and its contentType reaches the
  // field's metadata.
  const record = { type, title: 'Medium', serviceUrl: 'https://own.example', ...asset };
  const metadata = await context.models.modelManager.getModel('attributeMetadata', record);
  const changes: unknown[] = [];
  const panel = new AttributesPanel({
    fieldKinds: { text: { template: '', createHelper: () => TextFieldHelper }, [type]: kind },
    autoFillResolvers: {},
    typePrefix: 'read',
    i18nCore: new I18n({}),
    host: {
      attributesWithMetadata: ko.observable<AttributesWithMetadata>({ medium: { metadata, value } }),
      onPropertiesChangedHandler: ({ properties }) => changes.push(properties.medium),
      waitFor: () => {},
      validatedAttributes: ko.observable({}),
    },
    lifetime: context.lifetime,
  });
  panel.render(holder.appendChild(document.createElement('div')));
  const field = (await vi.waitUntil(() => panel.attributeCollection()[0])) as MediaField;
  const settled = () => expect.poll(field.metadata.state).not.toBe('fetching');
  // A test with its own download decides itself when the file arrives. With null there is no
  // button, onLoad never runs and the state would stay at fetching, so waiting would time out.
  if (!download && value !== null) await settled();
  const read = async (path: string) => new TextDecoder().decode(await platform.file.read(path));
  return {
    ...{ platform, bridge, panelModes, field, changes, alerts, fetched, settled, read },
    blobStore: context.data.blobStore,
    caption: () => holder.querySelector('.media-container')!.textContent.trim(),
    tap: () => page.getByTitle('Medium').click(),
    async leave() {
      // Back is pressed only once the screen shows its buttons, and the second wait lets a test
      // look at the changes after the screen has gone.
      await expect.poll(isScreenOpen).toBe(true);
      pressBack();
      await expect.poll(isScreenOpen).toBe(false);
    },
    /** The one change that the feature got, with the content of its file. */
    async written() {
      // Waits for exactly one change, so a test that makes several has to empty the list in
      // between.
      await expect.poll(() => changes).toHaveLength(1);
      const blob = BlobModel.parse(changes[0]);
      // The field and the store must agree on the file behind the new reference; a field that
      // still showed the former file would fail here.
      expect(field.metadata.src()).toBe(await context.data.blobStore.get(blob));
      return { ...blob.toAsset(), content: await read(field.metadata.src()!) };
    },
  };
}

const pressBack = () => document.dispatchEvent(new Event('backbutton'));
const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
const controls = () =>
  [...document.querySelectorAll<HTMLElement>('.preview-screen button')]
    .filter((button) => button.offsetParent !== null)
    .map((button) => button.ariaLabel);

/**
 * An open screen has at least its Back button; a closed one leaves no visible button.
 */
const isScreenOpen = () => controls().length > 0;

/** The next file dialog picks a file with this content, or is cancelled. Answers the types that were offered. */
function picking(content?: string): string[] {
  const offered: string[] = [];
  // Makes the page look as if the user had just acted, however long ago the test's tap was.
  vi.spyOn(navigator, 'userActivation', 'get').mockReturnValue({ isActive: true, hasBeenActive: true });
  // A plain function, because the replaced click needs the input as its this. A second call of
  // picking takes over from the first and records into a new list.
  vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (this: HTMLInputElement) {
    offered.push(this.accept);
    // A FileList has no constructor; a DataTransfer is the way to get one that an input accepts.
    const picked = new DataTransfer();
    picked.items.add(new File([content ?? ''], 'picked.bin'));
    this.files = picked.files;
    // Only undefined cancels the dialog. An empty string picks a file without content.
    this.dispatchEvent(new Event(content === undefined ? 'cancel' : 'change'));
  });
  return offered;
}

function useCamera(): void {
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 40, height: 30 });
    // A canvas stream delivers a frame only when something is drawn, so the drawing is repeated
    // for as long as the test runs.
    const timer = setInterval(() => canvas.getContext('2d')!.fillRect(0, 0, 40, 30), 20);
    onTestFinished(() => clearInterval(timer));
    return canvas.captureStream();
  });
}

/** As on a device that has neither camera nor microphone, where the recorder offers a file. */
async function recordByFile(content: string, start: () => unknown): Promise<void> {
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(new Error('none'));
  // The dialog is prepared before the recorder starts, as the button that opens it is pressed
  // right after.
  picking(content);
  await start();
  await press('Choose a file');
}

// The spies sit on window, navigator and prototypes, which outlive a test, so the next one would
// otherwise inherit them.
afterEach(() => vi.restoreAllMocks());

describe('a field', () => {
  // Null removes the button and with it the caption, while an empty string is a field without a
  // file. The others are values that BlobModel cannot parse; the text "null" is among them and
  // must not pass for an empty field.
  test.each<[MediaType, unknown, string]>([
    ['photo', null, ''],
    ['photo', '', 'No file'],
    ['signature', 'no reference', 'Cannot be read'],
    ['audio', '{"id":"1"}', 'Cannot be read'],
    ['video', 'null', 'Cannot be read'],
    ['attachment', 12, 'Cannot be read'],
    ['attachment', '', 'Add file Only for now'],
  ])('of a %s with the value %j fetches nothing and says "%s"', async (type, value, text) => {
    const { caption, fetched } = await openField(type, value);
    expect([caption(), fetched.mock.calls]).toEqual([text, []]);
  });

  test.each([
    ['video', 'playVideo'],
    ['audio', 'playAudio'],
  ] as const)('plays its %s once it is there, and not before', async (type, operation) => {
    const arrival = createDeferred<Response>();
    const opened = await openField(type, referenceTo('video/mp4'), { download: () => arrival.promise });
    const play = vi.spyOn(opened.bridge.streamingMediaPlugin, operation).mockReturnValue();
    // This early tap takes two paths. For audio, onPlay sees that the file is not ready and stops
    // at retry, which does nothing while fetching; for a video the handler is called with a src of
    // null. Neither may reach the plugin.
    await opened.tap();
    expect(opened.caption()).toBe('Loading…');
    arrival.resolve(new Response('clip'));
    await opened.settled();
    await opened.tap();
    // One call for two taps, and no preview screen: in the reading panel these kinds play straight
    // from the field.
    expect([play.mock.calls.length, isScreenOpen()]).toEqual([1, false]);
    expect(await opened.read(play.mock.calls[0]![0])).toBe('clip');
  });
});

describe('an attachment', () => {
  const asset = { contentType: 'application/pdf' };

  test('that is out of reach takes no file in its place: a tap asks for it again', async () => {
    // A download that is refused leaves the field failed, not empty, which is the difference this
    // test rests on.
    const download = async () => new Response('', { status: 503 });
    const { tap, caption, settled, fetched } = await openField('attachment', referenceTo('application/pdf'), {
      asset,
      download,
    });
    // Prepared although no dialog is expected: the list of offered types would show it if the tap
    // asked for a file.
    const offered = picking('other');
    await settled();
    expect(caption()).toBe('Not loaded Tap to try again');
    fetched.mockResolvedValue(new Response('report'));
    await tap();
    await expect.poll(caption).toBe('Open file');
    expect(offered).toEqual([]);
  });

  test('that is empty takes a file of its type, and says for how long', async () => {
    const { tap, caption, written, alerts } = await openField('attachment', '', { asset });
    // The first dialog is cancelled. The field must stay empty, so that the second tap offers a
    // file again, and no notice may appear for it.
    picking();
    await tap();
    const offered = picking('report');
    await tap();
    // With no former reference, the service comes from the attribute's record and the version is
    // "0.1".
    expect(await written()).toMatchObject({
      serviceUrl: 'https://own.example',
      version: '0.1',
      properties: asset,
      content: 'report',
    });
    expect([offered, caption()]).toEqual([['application/pdf'], 'Open file']);
    expect(alerts).toEqual([expect.stringContaining('only until this panel closes')]);
  });

  // Errors arrive as an Error, a bare string, an object with a message or nothing, and all must
  // end in a sentence for the user.
  test.each([
    [new Error('File not found'), 'File is missing from the device'],
    ['The system Cannot Find The File specified', 'File is missing from the device'],
    [
      { status: 9, message: 'Activity not found: none' },
      'No app capable of opening this file is installed on the device',
    ],
    [undefined, 'Opening file is not possible.'],
  ])('whose opener fails with %o tells: %s', async (reason, text) => {
    const { tap, alerts, bridge } = await openField('attachment', referenceTo('text/html'), { asset });
    const open = vi
      .spyOn(bridge.fileOpenerPlugin, 'open')
      .mockImplementation((_path, _type, _success, failure) => failure(reason));
    await tap();
    await expect.poll(() => alerts).toEqual([text]);
    // The reference says text/html, but the opener gets the type of the attribute.
    expect(open.mock.calls[0]![1]).toBe('application/pdf');
  });
});

describe('a screen', () => {
  test.each(['photo', 'signature'] as const)(
    'that only shows a %s offers nothing and writes nothing',
    async (type) => {
      const { tap, leave, changes, blobStore } = await openField(type, referenceTo('image/png'), {
        download: async () => new Response(''),
      });
      // An empty list of changes would not reveal a file that was stored and then not reported, so
      // the store is watched as well.
      const commit = vi.spyOn(blobStore, 'commit');
      // The tap has to come after the download, otherwise the screen would open on a field that is
      // still fetching.
      await expect.poll(() => document.querySelector('.media-button')?.ariaBusy).not.toBe('true');
      await tap();
      await expect.poll(controls).toEqual(['Back']);
      await leave();
      expect([changes, commit.mock.calls]).toEqual([[], []]);
    },
  );

  test.each([
    ['photo', 'Medium'],
    ['signature', 'Add Signature'],
  ] as const)('opened before its %s is there waits for it, and says when it fails', async (type, name) => {
    // Held back so that the screen opens while the field is still fetching, then answered with a
    // failure.
    const arrival = createDeferred<Response>();
    const { tap, leave, changes, fetched, field } = await openField(type, referenceTo('image/svg+xml'), {
      download: () => arrival.promise,
    });
    // No worker serves the device's files to this page.
    const hush = (event: Event) => event.stopPropagation();
    // An image's error event does not bubble, but it does pass the document in the capture phase.
    // Stopped there, it cannot reach onPictureError, which would turn the ready state into
    // unreadable.
    document.addEventListener('error', hush, { capture: true });
    onTestFinished(() => document.removeEventListener('error', hush, { capture: true }));
    const screen = page.getByRole('dialog', { name });
    const inScreen = (selector: string) => screen.element().querySelector(selector);
    await tap();
    await expect.poll(() => inScreen('.bounceLoader')).not.toBeNull();
    arrival.resolve(new Response('', { status: 503 }));
    await expect.element(screen.getByText('Not loaded')).toBeVisible();
    fetched.mockResolvedValue(new Response('picture'));
    // The return of the network makes the field try again, with no tap and while the screen is
    // open. The successful answer has to be mocked before this.
    for (const state of ['offline', 'online']) document.dispatchEvent(new Event(state));
    await expect.poll(field.metadata.state).toBe('ready');
    expect(inScreen('img')?.getAttribute('src')).toBe(field.metadata.src());
    await leave();
    expect(changes).toEqual([]);
  });

  test('closes with its panel', async () => {
    const { tap, panelModes } = await openField('photo', '');
    await tap();
    await expect.poll(isScreenOpen).toBe(true);
    // Hiding the panel must take its screen along, without the back button.
    await panelModes.featurePanelModeController.setMode('hidden');
    await expect.poll(isScreenOpen).toBe(false);
  });
});

describe('capturing', () => {
  const editMode = 'edit';

  test('a photo by the camera, in the configured quality; back closes the camera alone', async () => {
    const { tap, leave, written, bridge } = await openField('photo', '', { editMode });
    // Spied on without a replacement, so the bridge still takes the picture and the options can be
    // read afterwards.
    const getPicture = vi.spyOn(bridge.cameraPlugin, 'getPicture');
    useCamera();
    await tap();
    await press('Take Photo');
    await expect.element(page.getByRole('dialog', { name: 'Camera' })).toBeVisible();
    // This first press of back may close the camera only: the next line needs the button of the
    // preview screen, which must still be open.
    pressBack();
    await press('Take Photo');
    await press('Take a photo');
    // Delete is offered only when there is a picture, so its presence shows that the photo has
    // arrived.
    await expect.poll(controls).toEqual(['Back', 'Take Photo', 'Select from gallery', 'Delete']);
    await leave();
    // The quality of 80 comes from the client configuration that openField sets up.
    expect(getPicture.mock.calls[0]![2]).toMatchObject({ quality: 80, sourceType: 'camera' });
    expect(await written()).toMatchObject({
      properties: { contentType: 'image/jpeg' },
      content: expect.stringContaining('JFIF'),
    });
  });

  test.each([
    ['photo', 'image/*'],
    ['video', 'video/*'],
  ] as const)('a %s from the gallery is a new blob of the former one’s service', async (type, accept) => {
    const former = referenceTo('image/jpeg');
    const { tap, leave, written } = await openField(type, former, { editMode });
    const offered = picking('picked');
    await tap();
    // Deleting first must not lose the origin: the new blob still takes service and version from
    // the reference the field held. Both steps together make one change, written on leaving.
    await press('Delete');
    await press('Select from gallery');
    await expect.poll(controls).toContain('Delete');
    await leave();
    const blob = await written();
    expect(blob).toMatchObject({ serviceUrl: 'https://former.example', version: '7', content: 'picked' });
    // The former reference does not contain the new id, so the old blob was not overwritten.
    expect([offered, former.includes(blob.id)]).toEqual([[accept], false]);
  });

  test('a deleted photo empties the field', async () => {
    const { tap, leave, changes, field } = await openField('photo', referenceTo('image/jpeg'), { editMode });
    await tap();
    await press('Delete');
    await leave();
    // A deletion is reported as null, not as an empty string, and the field lets go of its file.
    expect([changes, field.metadata.src()]).toEqual([[null], null]);
  });

  test('a photo that comes after its screen was left lands nowhere', async () => {
    const { tap, leave, changes, alerts, bridge } = await openField('photo', '', { editMode });
    // The plugin does nothing here, which leaves its success callback for the test to call when it
    // likes.
    const getPicture = vi.spyOn(bridge.cameraPlugin, 'getPicture').mockReturnValue();
    await tap();
    await press('Take Photo');
    await leave();
    await tap();
    // The photo of the first visit arrives during the second. The missing Delete button below
    // shows that it did not land in the new screen.
    getPicture.mock.calls[0]![0]('file:///late.jpg');
    await expect.poll(controls).toEqual(['Back', 'Take Photo', 'Select from gallery']);
    await leave();
    expect([changes, alerts]).toEqual([[], []]);
  });

  test('a video, which plays before it is kept', async () => {
    const { tap, leave, written, bridge, read } = await openField('video', '', { editMode });
    const play = vi.spyOn(bridge.streamingMediaPlugin, 'playVideo').mockReturnValue();
    await tap();
    await recordByFile('clip', () => press('Take Video'));
    await press('Play Video');
    // Read before the screen is left, so the player already has the clip while the field has not
    // been changed yet.
    expect(await read(play.mock.calls[0]![0])).toBe('clip');
    await leave();
    expect(await written()).toMatchObject({ properties: { contentType: 'video/mp4' }, content: 'clip' });
  });

  test('a recording, which the former one’s late download leaves alone', async () => {
    const arrival = createDeferred<Response>();
    const former = referenceTo('audio/mpeg');
    const { field, written, changes, blobStore } = await openField('audio', former, {
      download: () => arrival.promise,
    });
    // The reading template has a button for playing only, so the other operations are called on
    // the metadata directly, and MediaField does not declare them.
    const audio = field.metadata as ReturnType<ReturnType<typeof AudioFieldHelper>['getMetadata']>;
    // Not awaited: the recording ends only after "Choose a file" is pressed, and that press waits
    // for this callback to return.
    await recordByFile('voice', () => void audio.onRecord(field));
    await written();
    // The old download ends after the field has its new value. The fetch compares the value with
    // the one it started from and drops the result; otherwise src would go back to the former
    // file.
    arrival.resolve(new Response('former'));
    await blobStore.get(BlobModel.parse(former));
    expect((await written()).content).toBe('voice');

    // written expects exactly one change, so the recording's has to go before the selection's is
    // read.
    changes.length = 0;
    const offered = picking('song');
    await audio.onSelect(field);
    expect([offered, (await written()).content]).toEqual([['audio/*'], 'song']);
    await audio.onDelete(field);
    expect(changes.at(-1)).toBeNull();
  });
});

describe('a signature', () => {
  const editMode = 'preview';
  const sheet = () => document.querySelector<SVGSVGElement>('.signature-canvas')!;
  // The stroke is 200 wide and 100 high, from 40 to 240 across and from 60 to 160 down.
  const sign = () =>
    userEvent.dragAndDrop(sheet(), sheet(), {
      sourcePosition: { x: 40, y: 60 },
      targetPosition: { x: 240, y: 160 },
    });

  test('is kept as a picture of what was written, even when the sheet changed its size', async () => {
    const { tap, leave, written } = await openField('signature', '', { editMode });
    await tap();
    await sign();
    // Narrowed after signing and before saving: the picture must keep the proportions in which it
    // was written.
    sheet().parentElement!.style.width = '150px';
    await leave();
    const { content, properties } = await written();
    const picture = Object.assign(new Image(), {
      src: `data:${properties.contentType},${encodeURIComponent(content)}`,
    });
    await picture.decode();
    // Width less height is 200 - 100 = 100, and equal margins on all sides cancel out. The
    // precision of -1 allows a difference of less than 5.
    expect(picture.naturalWidth - picture.naturalHeight).toBeCloseTo(100, -1);
  });

  test('that arrives under an empty sheet is not taken for erased', async () => {
    const arrival = createDeferred<Response>();
    const { tap, leave, changes, settled } = await openField('signature', referenceTo('image/svg+xml'), {
      editMode,
      download: () => arrival.promise,
    });
    await tap();
    // Erase shows that the empty sheet is already in use while the former signature is still on
    // its way.
    await expect.poll(controls).toContain('Erase');
    arrival.resolve(new Response('former'));
    await settled();
    await leave();
    // An empty sheet alone is no deletion: null would be reported here if leaving looked only at
    // what is on the sheet.
    expect(changes).toEqual([]);
  });

  test('that is loaded into a sheet comes out again as a picture, with nothing that runs', async () => {
    const surface = document.body.appendChild(document.createElementNS('http://www.w3.org/2000/svg', 'svg'));
    onTestFinished(() => surface.remove());
    const canvas = new SignatureCanvas(surface, new Lifetime());
    // The letter outside Latin-1 checks that the text survives the way into a data address, and
    // the script must be gone from the sheet after loading.
    canvas.setSvg(
      '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 1"><script>ż</script><path d="M0 0h2v1H0" fill="#f00"/></svg>',
    );
    // Loading an empty text keeps what is there; only clear empties the sheet.
    canvas.setSvg('');
    expect([canvas.isEmpty(), surface.querySelector('script')]).toEqual([false, null]);
    const picture = new Image();
    picture.src = `data:image/svg+xml,${encodeURIComponent(canvas.getSvg())}`;
    await picture.decode();
    const context = new OffscreenCanvas(9, 9).getContext('2d')!;
    context.drawImage(picture, 0, 0, 9, 9);
    // The path fills the whole view box with red, so the middle pixel of the 9 by 9 copy must be
    // opaque red.
    expect([...context.getImageData(4, 4, 1, 1).data]).toEqual([255, 0, 0, 255]);
    canvas.clear();
    expect(canvas.isEmpty()).toBe(true);
  });

  // Erasing a field that was empty changes nothing and must not be reported, while erasing a
  // stored signature reports null.
  test.each<[string, unknown[]]>([
    ['', []],
    [referenceTo('image/svg+xml'), [null]],
  ])('that is erased leaves no signature (%#)', async (value, expected) => {
    const { tap, leave, changes } = await openField('signature', value, { editMode });
    await tap();
    // A stored signature is shown first, and only "Sign anew" brings the sheet to write on.
    if (value) await press('Sign anew');
    await sign();
    await press('Erase');
    await leave();
    expect(changes).toEqual(expected);
  });

  test.each(['save', 'copy'] as const)(
    'stays as it was when the files fail to %s, and the user is told',
    async (operation) => {
      const { tap, leave, changes, alerts, platform } = await openField(
        'signature',
        referenceTo('image/svg+xml'),
        { editMode },
      );
      // Set after the field has loaded, so that only the storing of the new signature fails and
      // not the preparation.
      vi.spyOn(platform.file, operation).mockRejectedValue(new Error('The disk is full'));
      await tap();
      await press('Sign anew');
      await sign();
      await leave();
      // Either failure gives one alert and no change, so the feature keeps its former reference.
      expect([changes, alerts]).toEqual([[], ['The file could not be saved. The field is unchanged.']]);
    },
  );
});
