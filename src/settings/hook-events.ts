/** The events at which hooks run, in the order in which they are told. */
export const HOOK_EVENTS = [
  'PreToolUse',
  'PostToolUse',
  'Stop',
  'UserPromptSubmit',
  'SessionStart',
  'PreCompact',
  'SubagentStop',
  'PostToolUseFailure',
  'SubagentStart',
  'PostCompact',
  'Notification',
  'SessionEnd',
] as const;
export type HookEvent = (typeof HOOK_EVENTS)[number];

const TOOL_EVENTS: readonly HookEvent[] = ['PreToolUse', 'PostToolUse', 'PostToolUseFailure'];
/** The events that take hooks a model answers. */
export const PROMPT_HOOK_EVENTS: readonly HookEvent[] = [
  ...TOOL_EVENTS,
  'Stop',
  'UserPromptSubmit',
  'SubagentStop',
];

export const MAX_HOOK_TIMEOUT_S = 600;
export const SESSION_END_MAX_TIMEOUT_S = 60;

export const isHookEvent = (value: unknown): value is HookEvent => HOOK_EVENTS.some(event => event === value);
export const isToolEvent = (event: HookEvent) => TOOL_EVENTS.includes(event);
export const hookTimeoutMaxS = (event: HookEvent) =>
  event === 'SessionEnd' ? SESSION_END_MAX_TIMEOUT_S : MAX_HOOK_TIMEOUT_S;

/** The field of an event's input that matchers are compared with; none where every hook applies. */
export const matcherField = (event: HookEvent): string | undefined => MATCHER_FIELDS[event];

const MATCHER_FIELDS: Readonly<Partial<Record<HookEvent, string>>> = {
  PreToolUse: 'tool_name',
  PostToolUse: 'tool_name',
  PostToolUseFailure: 'tool_name',
  SessionStart: 'source',
  PreCompact: 'trigger',
  PostCompact: 'trigger',
  SubagentStart: 'agent_type',
  SubagentStop: 'agent_type',
  Notification: 'notification_type',
  SessionEnd: 'reason',
};
