/** Where a person gets the shell that commands need on Windows. */
export const GIT_FOR_WINDOWS_PAGE = 'https://git-scm.com/downloads/win';

export const INSTALL_GIT = `To fix it, install Git for Windows from ${GIT_FOR_WINDOWS_PAGE}, then try again.`;

export const GIT_SANDBOX_CAN_CHANGE = `This command didn't run: the Git for Windows it would use is in a folder the command sandbox can change, so a command in the sandbox could have replaced it. ${INSTALL_GIT}`;

/**
 * Why this computer runs no commands, and what helps. `perUser`: a Git for Windows is there, installed for the
 * person's account alone, where the command sandbox can't have it.
 */
export function noShellCopy(windows: boolean, form: 'short' | 'refusal', perUser = false): string {
  if (form === 'short') {
    const missing = windows ? 'install Git for Windows' : 'it has no /bin/bash';
    return `This computer can read and edit files here, but can't run commands: ${missing}.`;
  }
  if (!windows)
    return "This computer can't run commands: it has no /bin/bash. Dovra can still read and change files in your folder here. For calculations or scripts, use a Cloud conversation with this folder.";
  if (perUser)
    return `This command can't run in the command sandbox: the Git for Windows installed for your account is in a folder the sandbox can't be given (one a command may change, or one too large to share). To fix it, install Git for Windows again in its default folder from ${GIT_FOR_WINDOWS_PAGE}, then try again. Until then, commands you approve to run outside the sandbox use your own Git for Windows, unless it is inside a folder you have given Dovra.`;
  return `This computer can't run commands: Dovra runs them with Git for Windows, which isn't installed on this computer. ${INSTALL_GIT} Dovra can still read and change files in your folder here.`;
}

/** What a command is refused with when there is no shell for it. */
export function noShellMessage(platform: string, perUser = false): string {
  return noShellCopy(platform === 'win32', 'refusal', perUser);
}
