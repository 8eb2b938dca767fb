import type { Base64, createWire, WireMessage } from './wire.ts';

/**
 * The two ends of a page, each a function that runs there as text and uses nothing from outside itself.
 *
 * Page scripts live in the page's own world; the bridge script and the way to the app live in the shell's
 * world, which they cannot reach. Both worlds hold the same message port and call each other through events on
 * it: an event is heard at once, and its data is copied on the way.
 */
type Crossing =
  | ['value', unknown]
  | ['function', number]
  | ['promise', number]
  | ['error', string, string]
  | ['record', Record<string, Crossing>];

/** Shell to page: an answer to the call under way, a promise's end, a call of a page's function, an object to place. */
type ToPage =
  | ['answer', Crossing]
  | ['settled', number, Crossing]
  | ['call', number, Crossing[]]
  | ['released', number]
  | ['place', string, Crossing];
/** Page to shell: a call of one of the shell's functions, a function that nobody holds, a wish for a window. */
type ToShell = ['call', number, ArrayLike<Crossing>] | ['released', number] | ['window', string];

type Callable = (...values: unknown[]) => unknown;

/**
 * Waits for the shell's port, then gives page scripts likenesses of what the bridge script places. They run in
 * this world and may replace any built-in afterwards, so that what is used later is taken now: no method is
 * looked up on a value, no list is walked by its iterator, and nothing is read that might be inherited.
 */
export function runPageWorld(portEvent: string) {
  if (window !== window.top) return;
  const { apply } = Reflect;
  const { freeze, setPrototypeOf } = Object;
  const clone = structuredClone;
  const PagePromise = Promise;
  const Message = MessageEvent;
  const { register } = FinalizationRegistry.prototype;
  const { dispatchEvent } = EventTarget.prototype;
  const readData = Object.getOwnPropertyDescriptor(MessageEvent.prototype, 'data')!.get!;
  const errors = bare<ErrorConstructor>({ Error, TypeError, RangeError });

  function bare<T>(members: Record<string, T>): Record<string | number, T> {
    return setPrototypeOf(members, null);
  }

  function receivePort(event: Event) {
    event.stopImmediatePropagation();
    const port = (event as MessageEvent).ports[0]!;
    const callbacks = bare<Callable>({});
    const promises = bare<(end: Crossing) => void>({});
    const dropped = new FinalizationRegistry((id: number) => say(['released', id]));
    let lastCallback = 0;
    let answer: Crossing | undefined;

    function say(message: ToShell) {
      const init = { __proto__: null, data: message };
      apply(dispatchEvent, port, [new Message('shell', init)]);
    }

    port.addEventListener('page', event => {
      const message = apply(readData, event, []) as ToPage;
      if (message[0] === 'answer') answer = message[1];
      else if (message[0] === 'settled') promises[message[1]]?.(message[2]);
      else if (message[0] === 'released') delete callbacks[message[1]];
      else if (message[0] === 'place') place(message[1], message[2]);
      else {
        const callback = callbacks[message[1]];
        if (callback) apply(callback, undefined, each(message[2], incoming));
      }
    });

    /** Runs before the first page script, the only time that records come. */
    function place(name: string, value: Crossing) {
      Object.defineProperty(window, name, { value: incoming(value), enumerable: true });
    }

    // No window ever opens. The browser would show one for a moment, so the wish is taken before it gets there.
    const { open } = window;
    window.open = (url?: string | URL, target = '') => {
      const frame = target && document.querySelector(`iframe[name="${CSS.escape(target)}"]`);
      if (frame || /^_(self|parent|top)$/i.test(target)) return apply(open, window, [url, target]);
      say(['window', new URL(url || 'about:blank', document.baseURI).href]);
      return null;
    };

    function incoming(value: Crossing): unknown {
      if (value[0] === 'value') return value[1];
      if (value[0] === 'function') return shellFunction(value[1]);
      if (value[0] === 'error') throw new (errors[value[1]] ?? errors.Error!)(value[2]);
      if (value[0] === 'promise') return promiseOf(value[1]);
      const members = Object.entries(value[1]).map(([name, member]) => [name, incoming(member)]);
      return freeze(Object.fromEntries(members));
    }

    function promiseOf(id: number): Promise<unknown> {
      return new PagePromise((resolve, reject) => {
        promises[id] = end => {
          delete promises[id];
          try {
            resolve(incoming(end));
          } catch (error) {
            reject(error);
          }
        };
      });
    }

    function shellFunction(id: number): Callable {
      const call = (...values: unknown[]) => {
        const given = each(values, outgoing);
        answer = undefined;
        say(['call', id, given]);
        if (!answer) throw new errors.Error!('The desktop app is not reachable.');
        return incoming(answer);
      };
      apply(register, dropped, [call, id]);
      return freeze(call);
    }

    function outgoing(value: unknown): Crossing {
      if (typeof value === 'function') {
        callbacks[++lastCallback] = value as Callable;
        return ['function', lastCallback];
      }
      try {
        // What cannot be copied is no data: the guards on the other side take it for nothing given.
        return ['value', typeof value === 'object' || typeof value === 'symbol' ? clone(value) : value];
      } catch {
        return ['value', undefined];
      }
    }

    /** A list that inherits nothing, so that no setter of the page sees what is put into it. */
    function each<Given, Made>(values: ArrayLike<Given>, make: (value: Given) => Made): ArrayLike<Made> {
      const made = bare<Made | number>({ length: values.length });
      for (let index = 0; index < values.length; index++) made[index] = make(values[index]!);
      return made as unknown as ArrayLike<Made>;
    }
  }
  addEventListener(portEvent, receivePort, { once: true, capture: true });

  // The one picture that the app may let a page have is the page's own; the browser would offer the whole screen,
  // also where the app said no. Whoever gets around this still has to ask the person.
  if (typeof MediaDevices === 'undefined') return;
  const { getDisplayMedia } = MediaDevices.prototype;
  MediaDevices.prototype.getDisplayMedia = async function (options) {
    const name = 'display-capture' as PermissionName;
    const { state } = await navigator.permissions.query({ name });
    if (state === 'denied') throw new DOMException('Permission denied', 'NotAllowedError');
    return apply(getDisplayMedia, this, [{ ...options, preferCurrentTab: true }]);
  };
}

export interface ShellWorldNames {
  portEvent: string;
  /** The browser's function that carries a text to the app, and ours that takes one from it. */
  tell: string;
  hear: string;
}

/** Opens the way to the app and gives the bridge script its `pageShell`. */
export function runShellWorld(makeWire: typeof createWire, { portEvent, tell, hear }: ShellWorldNames) {
  const globals = globalThis as unknown as Record<string, unknown>;
  const tellApp = globals[tell] as (text: string) => void;
  const tellNow = (kind: string, ...values: unknown[]) => tellApp(JSON.stringify([kind, [], values, []]));

  const inputs = {
    mousedown: 'mouseDown',
    keydown: 'keyDown',
    touchstart: 'touchStart',
    pointerdown: 'pointerDown',
  };
  for (const [name, type] of Object.entries(inputs)) {
    const heard = (event: Event) => event.isTrusted && tellNow('input', type);
    addEventListener(name, heard, { capture: true, passive: true });
  }
  addEventListener('contextmenu', openContextMenu);
  addEventListener('click', takeWindowLink);
  addEventListener('auxclick', takeWindowLink);
  if (window !== window.top) return;

  // Set only while the page's own script leads to another document.
  let leaving = false;
  const { navigation } = globals as { navigation: EventTarget };
  navigation.addEventListener('navigate', () => {
    leaving = true;
    setTimeout(() => {
      leaving = false;
    });
  });
  addEventListener('beforeunload', holdUnload, { capture: true });
  addEventListener('focus', () => tellNow('focus', true));
  addEventListener('blur', () => tellNow('focus', false));

  /**
   * Every unload stops at the browser's question, which the app answers: so it hears of a closing window in
   * time to keep it. The page's own guards are asked with an event that looks the same.
   */
  function holdUnload(event: BeforeUnloadEvent) {
    if (!event.isTrusted) return;
    event.stopImmediatePropagation();
    const question = document.createEvent('BeforeUnloadEvent') as BeforeUnloadEvent;
    question.initEvent('beforeunload', false, true);
    window.dispatchEvent(question);
    tellNow('unload', question.defaultPrevented || Boolean(question.returnValue), leaving);
    event.preventDefault();
  }

  /** A link that would open a window or a tab: in the event's last step, when no script wants it for itself. */
  function takeWindowLink(event: MouseEvent) {
    if (event.defaultPrevented || event.button === 2) return;
    const link = event
      .composedPath()
      .find(node => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement);
    // What is downloaded needs no window, whatever the link says.
    if (!link?.href || link.hasAttribute('download')) return;
    const { target } = link;
    const frame = target && document.querySelector(`iframe[name="${CSS.escape(target)}"]`);
    const isThere = frame || /^(_(self|parent|top))?$/i.test(target);
    const asksForTab = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (isThere && !asksForTab) return;
    event.preventDefault();
    tellNow('window', link.href);
  }

  function openContextMenu(event: MouseEvent) {
    if (!event.isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    const path = event.composedPath().filter(node => node instanceof Element);
    // A terminal puts its field under the pointer when it hears of the click, so that the menu is for that.
    const there = document.elementFromPoint(event.clientX, event.clientY);
    if (there && !path.includes(there)) path.unshift(there);
    const field = path.find(node => node.matches('input, textarea')) as HTMLInputElement | undefined;
    const editable = field
      ? !field.readOnly && !field.disabled
      : path.some(node => node instanceof HTMLElement && node.isContentEditable);
    const link = path.find(node => node.matches('a[href]')) as HTMLAnchorElement | undefined;
    const selected =
      field && field.selectionStart !== null
        ? field.value.slice(field.selectionStart, field.selectionEnd ?? undefined)
        : String(getSelection() ?? '');
    tellNow('menu', {
      x: event.clientX,
      y: event.clientY,
      editable,
      misspelledWord: '',
      suggestions: [],
      linkUrl: link?.href ?? '',
      selectionText: selected,
      canCut: editable && selected !== '',
      canCopy: selected !== '',
      canPaste: editable,
      canSelectAll: true,
    });
  }

  // ── The way to the app ────────────────────────────────────────────────────────────────────────────────

  type Codec = { toBase64(): string };
  const wire = makeWire({
    encode: bytes => (bytes as unknown as Codec).toBase64(),
    decode: text => (Uint8Array as unknown as { fromBase64(text: string): Uint8Array }).fromBase64(text),
  } satisfies Base64);
  const read = wire.createReader();
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const subscribers = new Map<string, Set<(payload: unknown) => void>>();

  /** What the app has not yet said it has read. Beyond this the rest waits here, in the page's own memory. */
  const MOST_UNREAD = 16 * 1024 * 1024;
  /** A short message costs its handling, not its length. */
  const LEAST_COST = 64 * 1024;
  const outbox: Iterator<string>[] = [];
  let unread = 0;
  let lastRequest = 0;

  function send(message: WireMessage) {
    outbox.push(wire.write(message));
    pump();
  }
  function pump() {
    while (unread < MOST_UNREAD && outbox.length > 0) {
      const { done, value: text } = outbox[0]!.next();
      if (done) outbox.shift();
      else {
        unread += Math.max(text.length, LEAST_COST);
        tellApp(text);
      }
    }
  }

  globals[hear] = (text: string) => {
    const message = read(text);
    if (!message) return;
    const { kind, about, values } = message;
    if (kind === 'push') {
      for (const listener of [...(subscribers.get(about[0] as string) ?? [])]) listener(values[0]);
    } else if (kind === 'read') {
      unread -= about[0] as number;
      pump();
    } else {
      const request = waiting.get(about[0] as number);
      waiting.delete(about[0] as number);
      if (kind === 'answer') request?.resolve(values[0]);
      else request?.reject(new Error(values[0] as string));
    }
  };

  // ── What the bridge script gets ───────────────────────────────────────────────────────────────────────

  const port = new MessageChannel().port1;
  const functions = new Map<number, Callable>();
  const released = new FinalizationRegistry((id: number) => say(['released', id]));
  let lastId = 0;

  const say = (message: ToPage) => port.dispatchEvent(new MessageEvent('page', { data: message }));
  port.addEventListener('shell', event => {
    const [kind, about, values] = (event as MessageEvent).data as ToShell;
    if (kind === 'window') tellNow('window', about);
    else if (kind === 'released') functions.delete(about);
    else say(['answer', outcomeOf(() => functions.get(about)!(...Array.from(values, incoming)))]);
  });

  function outcomeOf(work: () => unknown): Crossing {
    try {
      return outgoing(work());
    } catch (error) {
      return errorOf(error);
    }
  }
  function errorOf(error: unknown): Crossing {
    return error instanceof Error ? ['error', error.name, error.message] : ['error', 'Error', String(error)];
  }

  function outgoing(value: unknown): Crossing {
    if (typeof value === 'function') {
      functions.set(++lastId, value as Callable);
      return ['function', lastId];
    }
    if (value instanceof Promise) {
      const id = ++lastId;
      value.then(
        end => say(['settled', id, ['value', end]]),
        error => say(['settled', id, errorOf(error)]),
      );
      return ['promise', id];
    }
    return ['value', value];
  }

  function incoming(value: Crossing): unknown {
    if (value[0] !== 'function') return value[1];
    const id = value[1];
    const call = (...values: unknown[]) => void say(['call', id, values.map(outgoing)]);
    released.register(call, id);
    return call;
  }

  /** The object's own shape, member by member; lists and other data are copied whole. */
  function likeness(value: unknown): Crossing {
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return outgoing(value);
    return [
      'record',
      Object.fromEntries(Object.entries(value).map(([name, member]) => [name, likeness(member)])),
    ];
  }

  dispatchEvent(new MessageEvent(portEvent, { ports: [port] }));
  globals.pageShell = {
    request: (channel: string, ...values: unknown[]) =>
      new Promise((resolve, reject) => {
        const id = ++lastRequest;
        send({ kind: 'request', about: [id, channel], values });
        waiting.set(id, { resolve, reject });
      }),
    subscribe(channel: string, listener: (payload: unknown) => void) {
      const heard = subscribers.get(channel) ?? new Set();
      const entry = (payload: unknown) => listener(payload);
      subscribers.set(channel, heard.add(entry));
      return () => void heard.delete(entry);
    },
    expose: (name: string, value: object) => void say(['place', name, likeness(value)]),
  };
}
