/*
 * Opens a window for a dialog, runs a script in it that was sent as source text, and settles one
 * promise with the outcome. runDialog and the caller's script run inside the window, the rest runs
 * in the app. The window speaks through the binding tellApp in JSON arrays whose first item names
 * the kind of message; the app replies to a question by evaluating a call into dialogAnswers. The
 * window is placed and shown once the script has built its content and the size has been reported.
 * An answer, a closed page, a crash or a failed start then ends it.
 */
import type { Browser } from './browser.ts';
import type { Surface } from './surfaces.ts';

interface Size {
  width: number;
  height: number;
}

/** What a dialog's script tells the app. */
type Told = ['size', Size, Size] | ['answer', unknown] | ['ask', number, unknown];

export interface DialogRequest<Options> {
  title: string;
  width: number;
  /** Runs in the window as text, so it uses nothing from outside itself. */
  script(options: Options, desk: DialogDesk): void;
  /**
   * Reaches the window as JSON, so functions inside it get lost on the way.
   */
  options: Options;
  /** Answers what the dialog's script asks for while it is open. */
  respond?(question: unknown): Promise<unknown>;
  parent?: Surface | undefined;
  /** Opens at the pointer, and closes when something else gets the focus. */
  isMenu?: boolean;
}

/** What a dialog's script may use. */
export interface DialogDesk {
  /**
   * Ends the dialog. The value travels as JSON, so undefined arrives as null.
   */
  answer(value: unknown): void;
  /**
   * Stays pending when the request has no respond.
   */
  ask(question: unknown): Promise<unknown>;
  /** Makes an element with its text or children; plain text never becomes markup. */
  make(tag: string, attributes: Record<string, unknown>, ...children: (Node | string)[]): HTMLElement;
}

/**
 * The class names are a contract with the scripts that build the dialogs. The template calls
 * drawing while the module loads, which works because function declarations are hoisted.
 */
const STYLE = `
  :root { color-scheme: light dark; font: 14px/1.45 system-ui, sans-serif;
    --ground: #fbfaf7; --text: #22211e; --dim: #6d6a63; --line: #dcd9d1; --field: #fff; --accent: #2f6b57; --on-accent: #fff; --pick: #dfeae5; }
  @media (prefers-color-scheme: dark) { :root {
    --ground: #1f2221; --text: #e9e8e4; --dim: #9b9a94; --line: #3a403d; --field: #272b29; --accent: #8ccbb4; --on-accent: #12211c; --pick: #2b3d36; } }
  * { box-sizing: border-box; }
  body { margin: 0; background: var(--ground); color: var(--text); overflow: hidden; user-select: none; }
  main { display: flex; flex-direction: column; gap: 14px; padding: 20px; border: 1px solid var(--line); }
  h1 { margin: 0; max-height: 160px; overflow: auto; font-size: 15px; font-weight: 600; white-space: pre-wrap; overflow-wrap: anywhere; }
  .detail { margin: 0; overflow: auto; max-height: 380px; color: var(--dim); white-space: pre-wrap; overflow-wrap: anywhere; user-select: text; }
  .buttons { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 4px; }
  button, input { font: inherit; color: inherit; border: 1px solid var(--line); border-radius: 8px; background: var(--field); }
  button { padding: 7px 16px; }
  button.default { background: var(--accent); color: var(--on-accent); border-color: var(--accent); font-weight: 500; }
  button:focus-visible, input:focus-visible, .list:focus-visible { outline: 2px solid var(--accent); outline-offset: 1px; }
  .row { display: flex; gap: 8px; } .row input { flex: 1; min-width: 0; padding: 7px 10px; }
  .list { flex: none; height: 320px; overflow: auto; padding: 4px; border: 1px solid var(--line); border-radius: 8px; background: var(--field); }
  .list div { padding: 6px 10px; border-radius: 6px; white-space: nowrap; overflow: hidden; text-overflow: ellipsis; }
  .list div::before { content: ''; display: inline-block; width: 17px; height: 17px; margin-right: 9px; vertical-align: -3px; background: var(--dim); mask: ${drawing('M6 3h8l4 4v14H6zM14 3v4h4')}; }
  .list .folder::before { background: var(--accent); mask: ${drawing('M3 6h6l2 2h10v11H3z')}; }
  .list .chosen { background: var(--pick); }
  .list:empty::after { content: attr(data-empty); display: block; padding: 6px 10px; color: var(--dim); }
  .note { color: var(--dim); } .note:empty { display: none; }
  .menu { gap: 0; padding: 5px; }
  .menu button { display: block; width: 100%; border: 0; padding: 6px 12px; background: none; text-align: left; outline: 0; }
  .menu button:is(:hover, :focus):enabled { background: var(--pick); }
  .menu button:disabled { color: var(--dim); } .menu hr { width: 100%; margin: 5px 0; border: 0; border-top: 1px solid var(--line); }
`;

/** A drawing in lines, for use as a mask. */
function drawing(path: string): string {
  // Single quotes throughout, since the drawing sits between the double quotes of url(). A named
  // colour needs no #, which would cut the data URL short.
  const lines = `fill='none' stroke='black' stroke-width='1.7' stroke-linejoin='round'`;
  return `url("data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 24 24' ${lines}><path d='${path}'/></svg>")`;
}

/**
 * Shows a small window of the app's own and gives its answer, or null when it is closed. No page has a way to
 * it: it has no opener, and only the app speaks to it.
 */
export async function showDialog<Options>(
  browser: Browser,
  { title, width, script, options, respond, parent, isMenu = false }: DialogRequest<Options>,
): Promise<unknown> {
  // The height of 200 holds until the window has reported how tall its content is.
  const { session, targetId, surface } = await browser.openWindow({
    bounds: { width, height: 200 },
    parent,
    kind: isMenu ? 'menu' : 'dialog',
  });
  return new Promise((resolve, reject) => {
    // Holds the functions that undo the two subscriptions. The signals can concern other pages
    // too, hence the comparison with targetId.
    const ends = [
      browser.onPageClosed(closed => closed === targetId && finish(null)),
      browser.onPageCrashed(
        crashed => crashed.targetId === targetId && fail(new Error('The dialog crashed.')),
      ),
    ];
    // The order matters: finish resolves with null, which a promise that is already rejected
    // ignores. The other way round, a crash would look like a dialog that was closed.
    function fail(error: Error) {
      reject(error);
      finish(null);
    }
    // Unsubscribes before it closes the target, so the closing does not come back as another call.
    // The target may have gone already, so a failure to close it is ignored.
    function finish(value: unknown) {
      for (const end of ends) end();
      resolve(value);
      browser.connection.send('Target.closeTarget', { targetId }).catch(() => {});
    }

    // Centres the window across its parent and leaves a third of the free height above it. With a
    // parent at 100, 50 of 1000 by 800, a dialog of 460 by 200 goes to x = 100 + 540 / 2 = 370 and
    // y = 50 + 600 / 3 = 250. Without a parent the screen takes its place.
    async function show(screen: Size, { height }: Size) {
      const around = parent?.bounds() ?? { x: 0, y: 0, ...screen };
      const pointer = isMenu ? await browser.pointer() : null;
      const x = pointer?.x ?? around.x + (around.width - width) / 2;
      const y = pointer?.y ?? around.y + (around.height - height) / 3;
      // Keeps the window on the screen: at 1800 with size 240 and room 1920 it moves to 1680.
      // Math.max comes last, so a window larger than the screen starts at 0.
      const inside = (at: number, size: number, room: number) =>
        Math.max(0, Math.round(Math.min(at, room - size)));
      surface.place({
        x: inside(x, width, screen.width),
        y: inside(y, height, screen.height),
        width,
        height,
      });
      surface.show(true);
    }
    // Listens before the binding is added below, so no message from the script can come too early.
    session.on('Runtime.bindingCalled', ({ payload }) => {
      const told = JSON.parse(payload) as Told;
      if (told[0] === 'answer') finish(told[1]);
      else if (told[0] === 'size') void show(told[1], told[2]);
      else {
        // The id goes back with the answer, because several questions can be open at once and be
        // answered in any order.
        const [, id, question] = told;
        void respond?.(question).then(answer => {
          // JSON.stringify gives no text for undefined, so null stands in for it.
          const expression = `dialogAnswers[${id}](${JSON.stringify(answer ?? null)})`;
          return session.send('Runtime.evaluate', { expression }).catch(() => {});
        });
      }
    });

    // Both functions are pasted in as text and lose their imports and outer variables. The text of
    // script has to be valid as an argument: a declaration, function expression or arrow is, a
    // shorthand method is not.
    const expression = `(${runDialog})(${JSON.stringify({ title, style: STYLE, isMenu })}, ${script}, ${JSON.stringify(options)})`;
    // The script is sent after all three have succeeded, because it reports its size through
    // tellApp as soon as it runs.
    Promise.all([
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: 'tellApp' }),
      session.send('Runtime.runIfWaitingForDebugger'),
    ])
      .then(() => session.send('Runtime.evaluate', { expression }))
      .then(({ exceptionDetails }) => {
        // Runtime.evaluate also resolves when the script throws, so the error has to be thrown
        // again here to reach fail.
        if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
      })
      .catch(fail);
  });
}

/** Runs in the dialog's window. */
function runDialog(
  { title, style, isMenu }: { title: string; style: string; isMenu: boolean },
  script: (options: unknown, desk: DialogDesk) => void,
  options: unknown,
) {
  const globals = globalThis as unknown as {
    tellApp(text: string): void;
    dialogAnswers: Record<number, (value: unknown) => void>;
  };
  const tell = (...told: unknown[]) => globals.tellApp(JSON.stringify(told));
  let lastQuestion = 0;
  // Has to exist before the script runs, as that may ask at once.
  globals.dialogAnswers = {};

  const make: DialogDesk['make'] = (tag, attributes, ...children) => {
    // Sets properties of the element, not HTML attributes: className and onclick work, class would
    // not.
    const element = Object.assign(document.createElement(tag), attributes);
    element.append(...children);
    return element;
  };
  document.title = title;
  document.head.append(make('style', {}, style));
  script(options, {
    make,
    answer: value => tell('answer', value),
    ask: question =>
      new Promise(resolve => {
        const id = ++lastQuestion;
        // Stored before the question goes out, so that the answer finds its resolver.
        globals.dialogAnswers[id] = resolve;
        tell('ask', id, question);
      }),
  });
  // While a window comes up, the focus may leave it for a moment.
  const closeWithoutFocus = () => document.hasFocus() || tell('answer', null);
  // Losing the focus starts a timer, and the menu closes if the focus is still away after 200 ms.
  // Other dialogs stay open.
  if (isMenu) addEventListener('blur', () => setTimeout(closeWithoutFocus, 200));
  addEventListener('contextmenu', event => event.preventDefault());
  // The script must have added its main element by the time it returns. What it fills in later is
  // not measured again.
  const { width, height } = document.querySelector('main')!.getBoundingClientRect();
  // The app shows the window on this message, so it follows the finished layout. Rounding up,
  // 187.2 to 188, keeps the last line whole, since the body hides what overflows.
  tell(
    'size',
    { width: screen.availWidth, height: screen.availHeight },
    { width, height: Math.ceil(height) },
  );
}
