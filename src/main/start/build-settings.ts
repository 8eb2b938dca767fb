import type { OriginSettings } from '../../policy/origins.ts';

/** What a build is made with. Blank origins stand for the production services. */
export interface BuildSettings extends OriginSettings {
  /** Where crash reports go; empty: nowhere, and the reporter is not started. */
  crashReportDsn: string;
  supportAddress: string;
  /** The name under which earlier versions registered their start at sign-in on Windows. */
  legacyLoginItemName: string;
}

/** A development build may take its services from the environment; a packaged one never does. */
export function buildSettings(packaged: boolean, env: NodeJS.ProcessEnv): BuildSettings {
  const from = (name: string) => (packaged ? undefined : env[name]);
  return {
    authServerUrl: from('LARKPIN_AUTH_SERVER_URL'),
    loginAppUrl: from('LARKPIN_LOGIN_APP_URL'),
    apiBaseUrl: from('LARKPIN_API_BASE_URL') ?? (packaged ? 'https://api.corvanta.example' : undefined),
    desktopTargetUrl: from('DESKTOP_TARGET_URL'),
    desktopApiTarget: from('DESKTOP_API_TARGET'),
    crashReportDsn: from('LARKPIN_CRASH_REPORT_DSN') ?? '',
    supportAddress: 'support@corvanta.example',
    legacyLoginItemName: 'ai.corvanta.larkpin',
  };
}
