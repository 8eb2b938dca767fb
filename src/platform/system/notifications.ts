/*
 * Shows desktop notifications over the session bus and carries clicks and closings back to the
 * handle that `show` returned. `start` looks for the service, asks whether it reads markup and
 * listens for two signals; `bus` is set last, so a failure on the way leaves notifications
 * unsupported and `show` answering null. The map `shown` ties the id that the service gave to the
 * callbacks of one notification, and the signal listeners find them there.
 */
import { describeUnknownError } from '../../foundation/redaction/describe-error.ts';
import type { NotificationHandle, NotificationText, Platform, PlatformName } from '../contract.ts';
import { createSignal } from '../signal.ts';
import type { Bus, OpenBus } from './message-bus.ts';

export interface NotificationsDeps {
  platform: PlatformName;
  openSessionBus: OpenBus;
  appName: string;
  /** The picture's file, or "". */
  icon: string;
  log(line: string): void;
}

const SERVICE = 'org.freedesktop.Notifications';
const OBJECT = { path: '/org/freedesktop/Notifications', interface: SERVICE };
/** The action that stands for a click on the notification itself. */
const OPEN_ACTION = 'default';

interface Shown {
  click(): void;
  close(): void;
}

/** Notifications of a Linux desktop. Until `start` has found a service that shows them they are unsupported. */
export function createNotifications({ platform, openSessionBus, appName, icon, log }: NotificationsDeps) {
  const shown = new Map<unknown, Shown>();
  let bus: Bus | null = null;
  let readsMarkup = false;

  async function start(): Promise<void> {
    if (platform !== 'linux') return;
    try {
      const opened = await openSessionBus();
      if (!(await opened.offers(SERVICE))) return opened.close();
      const [abilities] = await opened.call({ to: SERVICE, ...OBJECT, member: 'GetCapabilities' });
      // Decides how `show` sends the body: a service that reads no markup would display the
      // escapes themselves, so it gets plain text.
      readsMarkup = Array.isArray(abilities) && abilities.includes('body-markup');
      // An id that is not in `shown` is passed over, as is any action but the default one.
      await opened.onSignal({ from: SERVICE, ...OBJECT, member: 'ActionInvoked' }, (id, action) => {
        if (action === OPEN_ACTION) shown.get(id)?.click();
      });
      await opened.onSignal({ from: SERVICE, ...OBJECT, member: 'NotificationClosed' }, id =>
        shown.get(id)?.close(),
      );
      bus = opened;
    } catch {
      // No desktop session: an ordinary answer, which `supported` gives.
    }
  }

  function show(note: NotificationText): NotificationHandle | null {
    if (!bus) return null;
    const service = bus;
    const click = createSignal();
    const closed = createSignal();
    let gone = false;
    const close = () => {
      if (gone) return;
      gone = true;
      closed.emit();
    };
    const hints = { 'suppress-sound': service.variant('b', note.silent === true) };
    // Stays a promise, because the handle is returned before the service has answered with the id.
    const id = service
      .call(
        { to: SERVICE, ...OBJECT, member: 'Notify' },
        'susssasa{sv}i',
        appName,
        0,
        icon,
        sendable(note.title),
        readsMarkup ? asMarkup(sendable(note.body)) : sendable(note.body),
        [OPEN_ACTION, 'Open'],
        hints,
        -1,
      )
      .then(([id]) => {
        shown.set(id, {
          click: click.emit,
          close() {
            shown.delete(id);
            close();
          },
        });
        return id;
      });
    // The caller already holds a handle by now, so a failed call reaches it as a closing, not as
    // an exception.
    id.catch(error => {
      log(`a notification was not shown: ${describeUnknownError(error)}`);
      close();
    });
    return {
      onClick: click.on,
      onClose: closed.on,
      close() {
        // Only asks the service. `onClose` fires when the service's own signal arrives; a close
        // before the id is known waits for it.
        id.then(id => service.call({ to: SERVICE, ...OBJECT, member: 'CloseNotification' }, 'u', id)).catch(
          () => {},
        );
      },
    };
  }

  const notifications: Platform['notifications'] = { supported: () => bus !== null, show };
  return { notifications, start };
}

/**
 * A D-Bus string cannot contain a NUL character.
 */
function sendable(text: string): string {
  return text.replaceAll('\0', '');
}

/** The service reads some tags in the body; ours is text. */
function asMarkup(text: string): string {
  // The ampersand goes first, or the escapes made after it would be escaped again: `<` would end
  // as `&amp;lt;`.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
