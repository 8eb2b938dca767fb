/** The sentences of refusals that several operations and the main process give. */

export const PERSON_AREA_REFUSAL =
  'not available there: only your own skills, agents and commands in ~/.larkpin, and skills in ~/.agents, can be read';
export const OUTSIDE = 'path escapes workspace';
export const FOLDER_MUST_NAME = "folder must name one of the conversation's folders";
export const MOVED =
  'The folder the person shared has moved or been replaced, so it is not read. Ask them to share the folder again.';
export const CALL_CANCELLED = 'the call was cancelled, so nothing was changed';
export const FILES_ONLY =
  "This folder is connected to a Cloud conversation for its files only, so no command runs in it on the person's computer; nothing ran.";
export const REPOSITORY_HOOKS_OFF =
  "Your organization has turned off hooks from a shared folder's settings, so this one did not run.";
export const FOLDER_HOOKS_UNTRUSTED = "You no longer trust this folder's hooks, so this one did not run.";
export const FOLDER_MCP_UNTRUSTED =
  "This folder's MCP servers are not trusted as they read now (trust withdrawn, or new or changed since), so this one did not start.";
export const MANAGED_SETTINGS_CHANGED =
  "This conversation's turn was decided under managed settings this computer no longer has (or has not sent yet), so nothing ran or changed. The computer's settings are being sent again; try again in the next message.";
export const COMMANDS_OFF =
  'Commands are turned off on the person\'s computer. It is "Let Dovra run commands on this computer" in the Larkpin menu of the desktop app, unless their organization\'s settings hold it off (the menu then says so); nothing ran.';
export const WRITE_WHILE_COMMAND =
  'A command is running in this folder, so nothing was changed. Make the change again once the command has finished.';
export const WRITE_WHILE_WRITE =
  'Another change is being made in this folder, so nothing was changed. Make the change again in a moment.';
export const COMMAND_WHILE_WRITE =
  'A file is being written in this folder, so the command did not run. Run it again in a moment.';
export const HELD_IN_FOLDER =
  'A file is being written in this folder, so this command did not run. Run it again once that has finished.';
export const CWD_MOVED =
  "The conversation's folders changed since the folder this command was to run in was recorded, so nothing ran.";
export const MCP_TOOL_RAN =
  'The tool ran, so do not run it again to see its answer; its answer is not shown:';
export const REVOKED =
  'The person stopped sharing that folder with this conversation while this ran; nothing was returned.';
