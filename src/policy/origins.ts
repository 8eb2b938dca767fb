import { parsedUrl } from '../foundation/http/parsed-url.ts';

/** Which web pages belong to the app: where its window may go, and which page frames may talk to it. */

/** Addresses that the build is made for. A blank one counts as unset. */
export interface OriginSettings {
  authServerUrl?: string | undefined;
  loginAppUrl?: string | undefined;
  apiBaseUrl?: string | undefined;
  /** `DESKTOP_TARGET_URL`: the workspace. */
  desktopTargetUrl?: string | undefined;
  /** `DESKTOP_API_TARGET`: goes before the API base. */
  desktopApiTarget?: string | undefined;
}

export interface DesktopOrigins {
  /** The workspace page that the main window loads. */
  devTarget: string;
  authorityOrigin: string;
  apiTarget: string;
  /** Pages that may load in the main window. */
  inWindowOrigins: ReadonlySet<string>;
  /** Pages that start a sign-in. */
  authPopupOrigins: ReadonlySet<string>;
  /** The app's own pages; only those that are in-window too may use the page bridge. */
  rendererOrigins: ReadonlySet<string>;
}

/** A release build sets its own; these reserved names never lead to anybody's computer. */
export const PROD_AUTH_SERVER = 'https://auth.corvanta.example';
export const PROD_LOGIN_APP = 'https://login.corvanta.example';
export const PROD_APP_URL = 'https://vell.corvanta.example';

export const LOOPBACK_ORIGIN = 'https://localhost:5174';
export const DEV_API_TARGET = 'http://localhost:8000';

/** Sign-in pages of others: never trusted as the app's own, whatever the workspace setting says. */
export const KNOWN_IDP_ORIGINS: ReadonlySet<string> = new Set([
  'https://login.microsoftonline.com',
  'https://accounts.google.com',
]);

/** The only addresses handed to the system's browser or mail program. */
export const EXTERNAL_ADDRESS_PROTOCOLS: ReadonlySet<string> = new Set(['https:', 'http:', 'mailto:']);

export function resolveDesktopOrigins(settings: OriginSettings): DesktopOrigins {
  const authServer = settingOf(settings.authServerUrl) ?? PROD_AUTH_SERVER;
  const loginApp = settingOf(settings.loginAppUrl) ?? PROD_LOGIN_APP;
  const apiTarget = settingOf(settings.desktopApiTarget) ?? settingOf(settings.apiBaseUrl) ?? DEV_API_TARGET;
  const devTarget = settingOf(settings.desktopTargetUrl) ?? PROD_APP_URL;

  const rendererOrigins = originsOf(LOOPBACK_ORIGIN, devTarget);
  for (const origin of KNOWN_IDP_ORIGINS) rendererOrigins.delete(origin);
  return {
    devTarget,
    authorityOrigin: toOrigin(authServer) ?? PROD_AUTH_SERVER,
    apiTarget,
    inWindowOrigins: originsOf(authServer, loginApp, LOOPBACK_ORIGIN, devTarget, apiTarget),
    authPopupOrigins: originsOf(authServer, loginApp),
    rendererOrigins,
  };
}

export interface RunOrigins {
  origins: DesktopOrigins;
  /** The first window opens the developer's loopback server instead of the workspace. */
  useLoopback: boolean;
}

/**
 * The origins of this run. The loopback origin counts as the app's own only for a developer who asked for it:
 * in a packaged app anybody's local server could stand there.
 */
export function resolveRunOrigins(
  settings: OriginSettings,
  run: { packaged: boolean; forceLoopback: string | undefined },
): RunOrigins {
  const origins = resolveDesktopOrigins(settings);
  const useLoopback = run.forceLoopback === '1' && !run.packaged;
  const isWorkspace = !run.packaged && toOrigin(origins.devTarget) === LOOPBACK_ORIGIN;
  if (useLoopback || isWorkspace) return { origins, useLoopback };

  const inWindowOrigins = new Set(origins.inWindowOrigins);
  inWindowOrigins.delete(LOOPBACK_ORIGIN);
  return { origins: { ...origins, inWindowOrigins }, useLoopback };
}

export function toOrigin(text: string | null | undefined): string | null {
  const trimmed = text?.trim();
  return trimmed ? (parsedUrl(trimmed)?.origin ?? null) : null;
}

export function isInWindowNavigation(url: string, origins: ReadonlySet<string>): boolean {
  const origin = parsedUrl(url)?.origin;
  return origin !== undefined && origins.has(origin);
}

/** The document is one of the app's own: it may be styled, and its downloads get a place. */
export function isCorvantaOrigin(url: string, { inWindowOrigins }: DesktopOrigins): boolean {
  return isInWindowNavigation(url, inWindowOrigins);
}

export function isAuthInitiationOrigin(url: string, { authPopupOrigins }: DesktopOrigins): boolean {
  return isInWindowNavigation(url, authPopupOrigins);
}

export function isExternalAddress(url: string): boolean {
  return EXTERNAL_ADDRESS_PROTOCOLS.has(parsedUrl(url)?.protocol ?? '');
}

/** The page at this address may use the page bridge and hear from the app. */
export function isBridgeSenderTrusted(url: unknown, origins: DesktopOrigins): boolean {
  if (typeof url !== 'string') return false;
  return (
    isInWindowNavigation(url, origins.inWindowOrigins) && isInWindowNavigation(url, origins.rendererOrigins)
  );
}

export interface BridgeSenderFrame {
  readonly url: string;
  readonly detached: boolean;
  isDestroyed(): boolean;
}

export function isBridgeSenderFrameTrusted(
  frame: BridgeSenderFrame | null | undefined,
  origins: DesktopOrigins,
): boolean {
  if (!frame || frame.detached || frame.isDestroyed()) return false;
  return isBridgeSenderTrusted(frame.url, origins);
}

function settingOf(value: string | undefined): string | null {
  return value?.trim().replace(/\/+$/, '') || null;
}

/** Skips what is no address, and the opaque origin, which every blank and data page has. */
function originsOf(...urls: string[]): Set<string> {
  const origins = urls.map(toOrigin).filter(origin => origin !== null && origin !== 'null');
  return new Set(origins as string[]);
}
