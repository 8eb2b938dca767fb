import { requiredSystem32Program, windowsFolder } from './windows-folder.ts';

/** Carries a script's text to Windows PowerShell, so that no script ever stands on a command line. */
export const POWERSHELL_SCRIPT_VARIABLE = 'LARKPIN_POWERSHELL_SCRIPT';

export const POWERSHELL_SCRIPT_ARGS = [
  '-NoProfile',
  '-NonInteractive',
  '-Command',
  '& ([ScriptBlock]::Create($env:LARKPIN_POWERSHELL_SCRIPT))',
] as const;

/** PowerShell ends a single-quoted text at the typographic quotes too. */
export const PS_QUOTE_OR_BREAK = /['\u2018-\u201b\r\n]/;

export interface PowerShellLaunch {
  command: string;
  args: string[];
  env: NodeJS.ProcessEnv;
}

export function windowsPowerShell(folder = windowsFolder()): string {
  return requiredSystem32Program('WindowsPowerShell\\v1.0\\powershell.exe', folder);
}

/** How to start a script; throws when the Windows folder is not known. */
export function powerShellScript(
  script: string,
  env: NodeJS.ProcessEnv = process.env,
  folder = windowsFolder(),
): PowerShellLaunch {
  return {
    command: windowsPowerShell(folder),
    args: [...POWERSHELL_SCRIPT_ARGS],
    env: { ...env, [POWERSHELL_SCRIPT_VARIABLE]: script },
  };
}

/** A text as a literal inside a script; refuses what would need escaping. */
export function psLiteral(text: string): string {
  if (PS_QUOTE_OR_BREAK.test(text)) throw new Error('a quote or line break in text for a PowerShell script');
  return `'${text}'`;
}

/** The arguments as one string, for places that take no list: a scheduled task's action, a start entry. */
export function powerShellCommandLine(script: string): string {
  // The command-line parser halves backslashes only where they stand before a double quote.
  const quoted = script.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&');
  return `${POWERSHELL_SCRIPT_ARGS.slice(0, 3).join(' ')} "${quoted}"`;
}

/** The command that runs a script file in the current scope, whatever the execution policy says of files. */
export function fileScriptCommand(file: string): string {
  if (/["\r\n]/.test(file)) throw new Error(`not a script path: ${file}`);
  return `. ([ScriptBlock]::Create([IO.File]::ReadAllText(${psLiteral(file)})))`;
}

export function powerShellFileScriptArgs(file: string): string {
  return powerShellCommandLine(fileScriptCommand(file));
}
