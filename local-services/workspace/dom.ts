/**
 * Builds page elements from plain calls, with children that may be nested or absent. `el` and
 * `fill` pass their children through `nodesOf`, which flattens lists and drops false, null and
 * undefined, so callers can write `condition && node` in place. The buttons build on `el`, and
 * `carefulButton` puts its question in front of the work that `actionButton` runs.
 */
type Child = Node | string | number | false | null | undefined | readonly Child[];

/**
 * Children are left out because they come as arguments of `el`, and `style` because a class does
 * that work.
 */
type Properties<Tag extends keyof HTMLElementTagNameMap> = Partial<
  Omit<HTMLElementTagNameMap[Tag], 'style' | 'children'>
> &
  Record<`data-${string}` | `aria-${string}`, string | undefined> & { class?: string; role?: string };

/** Makes an element. Texts go in as texts, never as markup. */
export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<Properties<Tag>> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  for (const [name, value] of Object.entries(properties)) {
    // Skipped so that a caller can pass an optional value as it is; assigned, it could end up as
    // the text "undefined".
    if (value === undefined) continue;
    // Three ways in: `class` becomes `className`, names with a hyphen and `role` become
    // attributes, and the rest are set as properties, which lets handlers such as `onclick` be
    // functions.
    if (name === 'class') element.className = String(value);
    else if (name.includes('-') || name === 'role') element.setAttribute(name, String(value));
    else Object.assign(element, { [name]: value });
  }
  element.append(...nodesOf(children));
  return element;
}

export function fill(element: HTMLElement, ...children: Child[]): void {
  element.replaceChildren(...nodesOf(children));
}

function nodesOf(children: readonly Child[]): (Node | string)[] {
  // Zero is kept, unlike the other falsy values that vanish: ["a", [false, 0]] gives "a" and "0".
  return children.flatMap(child => {
    if (child === false || child === null || child === undefined) return [];
    if (typeof child === 'number') return [String(child)];
    return typeof child === 'string' || child instanceof Node ? [child] : nodesOf(child);
  });
}

/** A button that is busy while its work runs, and shows the sentence of a failure. */
export function actionButton(
  label: Child,
  action: () => unknown,
  properties: Partial<Properties<'button'>> = {},
): HTMLButtonElement {
  const button = el('button', { type: 'button', ...properties }, label);
  // Set after the properties, so an `onclick` among them would be replaced. The button is disabled
  // while the work runs, so a second click cannot start it again.
  button.onclick = async () => {
    button.disabled = true;
    button.classList.add('busy');
    try {
      await action();
    } catch (error) {
      // The sentence shows as the button's tooltip. The error ends here, so the lines below free
      // the button after a failure too.
      button.title = error instanceof Error ? error.message : String(error);
      button.classList.add('failed');
    }
    button.disabled = false;
    button.classList.remove('busy');
  };
  return button;
}

/** Asks once more, in its own place, before it acts. */
export function carefulButton(label: string, question: string, action: () => unknown): HTMLButtonElement {
  const button = actionButton(label, () => {
    // The text on the button is its only state, so question and label must differ, or the first
    // click would already act.
    if (button.textContent === question) return action();
    button.textContent = question;
    button.classList.add('asking');
    button.onblur = () => {
      button.textContent = label;
      button.classList.remove('asking');
    };
    return undefined;
  });
  button.classList.add('quiet');
  return button;
}

const ICONS = {
  chat: 'M4 5h16v11H9l-5 4z',
  file: 'M6 3h8l4 4v14H6zM14 3v4h4',
  folder: 'M3 6h6l2 2h10v11H3z',
  computer: 'M3 5h18v11H3zM9 20h6M12 16v4',
  settings: 'M4 7h9M17 7h3M4 17h3M11 17h9M13 4.5v5M7 14.5v5',
  terminal: 'M4 5h16v14H4zM7.5 9.5 10 12l-2.5 2.5M12.5 15H16',
  plus: 'M12 5v14M5 12h14',
  search: 'M10.5 4a6.5 6.5 0 1 0 0 13 6.5 6.5 0 0 0 0-13M15.5 15.5 20 20',
  pen: 'M4 20l1-4L16 5l3 3L8 19z',
  send: 'M12 19V5M6 11l6-6 6 6',
} as const;
export type IconName = keyof typeof ICONS;

export function icon(name: IconName): SVGElement {
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  // Attributes, not properties: `className` of an SVG element is no plain string. The namespace
  // above is needed too, since `createElement` would make an HTML element that draws nothing.
  svg.setAttribute('viewBox', '0 0 24 24');
  svg.setAttribute('class', 'icon');
  svg.setAttribute('aria-hidden', 'true');
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
  path.setAttribute('d', ICONS[name]);
  svg.append(path);
  return svg;
}
