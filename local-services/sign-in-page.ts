/*
 * Builds the sign-in page as one HTML string, without any script. Each person becomes a submit
 * button in a single form, and the hidden `returnUrl` travels with the choice, so the POST carries
 * both who signs in and where to go next. If asked, links to the organizations' providers follow,
 * with the same `returnUrl` in their query.
 */
import type { Person } from './people.ts';
import { PEOPLE } from './people.ts';

export interface SignInPage {
  title: string;
  /**
   * Limits the buttons only; the provider links are drawn from the whole of PEOPLE.
   */
  people: readonly Person[];
  returnUrl: string;
  /** Its typeface comes from there. */
  workspaceUrl: string;
  /** Also show the ways in that lead through the system's browser. */
  offersProviders: boolean;
}

/** Choosing a name is all it takes: these people are made up, and nobody's secret is behind them. */
export function signInPage({ title, people, returnUrl, workspaceUrl, offersProviders }: SignInPage): string {
  // A browser submits only the button that was pressed, so the form carries exactly one `person`,
  // by key.
  const cards = people.map(
    ({ key, name, role, organization }) => `
      <button name="person" value="${key}">
        <span class="initials" aria-hidden="true">${initialsOf(name)}</span>
        <span><strong>${name}</strong><small>${role}, ${organization.name}</small></span>
      </button>`,
  );
  // The form has no action, so it posts to the address from which the page was loaded. The empty
  // icon spares a request for a favicon.
  return `<!doctype html>
<html lang="en">
<head>
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width">
  <meta name="color-scheme" content="light dark">
  <title>${title}</title>
  <link rel="icon" href="data:,">
  <style>
  @font-face { font-family: "Figtree Variable"; src: url("${workspaceUrl}/figtree.woff2"); font-weight: 300 900; }
  ${STYLE}</style>
</head>
<body>
  <header></header>
  <main>
    <h1>${title}</h1>
    <p>Choose who you are. No password is needed.</p>
    <form method="post">
      <input type="hidden" name="returnUrl" value="${escaped(returnUrl)}">${cards.join('')}
    </form>${offersProviders ? providerLinks(returnUrl) : ''}
  </main>
</body>
</html>`;
}

function providerLinks(returnUrl: string): string {
  // The Set compares objects by identity. Mara and Tomas share one organization object, so three
  // people give two links; equal copies would give duplicates.
  const organizations = [...new Set(PEOPLE.map(person => person.organization))];
  // Encoded for the URL first and for the HTML attribute second, so an ampersand inside
  // `returnUrl` can't start another parameter.
  const query = escaped(new URLSearchParams({ returnUrl }).toString());
  const links = organizations.map(
    ({ name, provider }) => `<a href="/connect/external/${provider}?${query}">${name}</a>`,
  );
  return `
    <p class="providers">Or through your organization: ${links.join(' · ')}</p>`;
}

/**
 * Keeps the first letter of each run of letters and drops the rest with one following space: "Mara
 * Lindqvist" gives "ML". `\p{L}` also covers accented letters, as in "Inês"; other characters
 * stay, so a hyphen would remain.
 */
const initialsOf = (name: string) => name.replace(/(\p{L})\p{L}* ?/gu, '$1');

/**
 * Replaces in a single pass, so the ampersand of a new reference isn't escaped again. A double
 * quote becomes reference 34 and can't end an attribute.
 */
function escaped(text: string): string {
  return text.replace(/[&<>"']/g, character => `&#${character.charCodeAt(0)};`);
}

/**
 * The dark scheme only redefines the colour variables, so a new rule should take its colours from
 * them to work in both.
 */
const STYLE = `
  :root { --page: #f2f0ec; --card: #fff; --ink: #23221f; --soft: #6f6b64; --line: #e4e0d8; --accent: #2f6b58; }
  @media (prefers-color-scheme: dark) {
    :root { --page: #151615; --card: #232625; --ink: #e9e8e4; --soft: #9b9a94; --line: #2f3331; --accent: #8ccbb4; }
  }
  * { box-sizing: border-box; }
  body { margin: 0; min-height: 100vh; display: grid; grid-template-rows: 48px 1fr; background: var(--page);
    color: var(--ink); font: 15px/1.5 "Figtree Variable", system-ui, sans-serif; }
  main { align-self: center; justify-self: center; width: min(400px, 100vw - 48px); padding-bottom: 72px; }
  h1 { margin: 0; font-size: 26px; font-weight: 600; letter-spacing: -0.02em; }
  p { margin: 6px 0 24px; color: var(--soft); }
  form { display: grid; gap: 10px; }
  button { display: flex; align-items: center; gap: 14px; padding: 14px 16px; border: 1px solid var(--line);
    border-radius: 12px; background: var(--card); color: inherit; font: inherit; text-align: left; cursor: pointer; }
  button:hover { border-color: var(--accent); }
  button:focus-visible, a:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
  strong { display: block; font-weight: 600; }
  small { color: var(--soft); font-size: 13px; }
  .initials { display: grid; place-items: center; width: 38px; height: 38px; border-radius: 50%;
    background: color-mix(in srgb, var(--accent) 16%, transparent); color: var(--accent); font-weight: 600; }
  .providers { margin: 24px 0 0; font-size: 13px; }
  a { color: var(--accent); }
`;
