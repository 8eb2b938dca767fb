import { createDesktopObject, DESKTOP_OBJECT_NAME } from '../bridge/desktop-object.ts';
import type { PageShell } from '../bridge/transport.ts';

declare const pageShell: PageShell;

pageShell.expose(DESKTOP_OBJECT_NAME, createDesktopObject(pageShell));
