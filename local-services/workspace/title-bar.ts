/*
 * Fills the page header once, then keeps two parts of it current. The status button is patched in
 * place from the device's state, while the tabs are rebuilt whenever the view or the selected
 * conversation changes. Clicks only write to the shared view value, and its follower redraws the
 * tabs.
 */
import { DEVICE_STATUS_TEXTS } from './device-panel.ts';
import { el, fill } from './dom.ts';
import { signOut } from './session.ts';
import type { View } from './sidebar.ts';
import type { Watched } from './watched.ts';
import type { Workspace } from './workspace.ts';

/** The page's header is also the window's title bar: the app leaves room in it for the window buttons. */
export function fillTitleBar(header: HTMLElement, workspace: Workspace, view: Watched<View>): void {
  const { conversations, device, session, desktop } = workspace;
  const tabs = el('div', { class: 'tabs', role: 'tablist' });
  const status = el('button', { type: 'button', class: 'status', onclick: () => view.set('computer') });
  const { name, organization, email } = session.person;

  // The follower also runs at once with the present value, so the button has its text before it
  // enters the header.
  device.follow(({ status: now }) => {
    status.dataset.status = now;
    status.textContent = DEVICE_STATUS_TEXTS[now];
  });
  view.follow(showTabs);
  conversations.selected.follow(showTabs);
  fill(
    header,
    el('span', { class: 'brand' }, 'Vell'),
    tabs,
    status,
    el('span', { class: 'person', title: `${email}, ${organization}` }, name),
    el('button', { type: 'button', class: 'quiet', onclick: leave }, 'Sign out'),
  );

  function showTabs(): void {
    const tab = (target: View, label: string) =>
      el(
        'button',
        {
          type: 'button',
          role: 'tab',
          'aria-selected': String(view.get() === target),
          onclick: () => view.set(target),
        },
        label,
      );
    fill(
      tabs,
      tab('conversation', conversations.selected.get()?.title ?? 'Conversation'),
      tab('terminal', 'Terminal'),
    );
  }

  async function leave(): Promise<void> {
    // The principal is cleared before the session ends. If this call rejects, signOut is not
    // reached.
    await desktop.files.setPrincipal(null, null);
    signOut();
  }
}
