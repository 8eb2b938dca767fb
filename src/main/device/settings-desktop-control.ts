import { desktopAppText } from '../../bridge/device-switches/desktop-control-apps.ts';
import { isRecord, isStringArray } from '../../foundation/text/value-guards.ts';

/** A program that the assistant may use: the whole of it, or its windows with one of the titles. */
export interface AllowedProgram {
  executable: string;
  titles?: string[];
  name?: string;
}

export interface DesktopControlPolicy {
  apps: AllowedProgram[];
}

export interface DesktopControlSetting {
  enabled: boolean;
  policy: DesktopControlPolicy;
}

/** One entry that cannot be read turns desktop control off: the limits that it set are unknown. */
export function desktopControlFrom(value: unknown): DesktopControlSetting {
  const { enabled, apps } = isRecord(value) ? value : {};
  const allowed = (Array.isArray(apps) ? apps : []).map(allowedProgramFrom);
  if (!allowed.every(app => app !== null)) return { enabled: false, policy: { apps: [] } };
  return { enabled: enabled === true, policy: { apps: allowed } };
}

function allowedProgramFrom(value: unknown): AllowedProgram | null {
  if (!isRecord(value) || typeof value.executable !== 'string') return null;
  const { executable, titles } = value;
  if (titles !== undefined && !isStringArray(titles)) return null;
  const name = desktopAppText(value.name);
  return { executable, ...(titles && { titles }), ...(name !== null && { name }) };
}
