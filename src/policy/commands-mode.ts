export type CommandsMode = 'on' | 'off';

/** Whether commands are on, for those who hold only a way to ask: anything but a clear "on" is "off". */
export function commandsMode(getter?: () => unknown): CommandsMode {
  try {
    return getter?.() === 'on' ? 'on' : 'off';
  } catch {
    return 'off';
  }
}

export async function commandsModeAsync(getter?: () => unknown): Promise<CommandsMode> {
  try {
    return (await getter?.()) === 'on' ? 'on' : 'off';
  } catch {
    return 'off';
  }
}
