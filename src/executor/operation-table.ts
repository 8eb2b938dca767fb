/** What the dispatcher needs to know of an operation beside its handler. */
export interface OperationRules {
  /** May work in the conversation's checkpoints; "queued" waits there for changes under way. */
  checkpoints?: 'at-once' | 'queued';
  /**
   * A success tells of a change already made, so it is answered even when the folder is no longer shared: the
   * assistant would otherwise make the change again. "when-created": an answer may also say that nothing was changed.
   */
  changes?: true | 'when-created';
}

/** Every operation this executor carries, by its name on the wire. Others are answered as not available yet. */
export const DEVICE_OPERATIONS = {
  fs_list_dir: {},
  fs_read_text: {},
  fs_read_bytes_b64_range: { checkpoints: 'queued' },
  fingerprint_files: {},
  verify_file_exists: {},
  resolve_path: {},
  resolve_workspace_dir: {},
  fs_glob: {},
  fs_grep: {},
  fs_write: { changes: true },
  fs_create: { changes: 'when-created' },
  fs_write_bytes_b64: { changes: true, checkpoints: 'at-once' },
  fs_ensure_dir: { changes: true },
  fs_delete: { changes: true, checkpoints: 'at-once' },
  prune_bytecode_caches: { changes: true },
  fs_list_tree: { checkpoints: 'at-once' },
  device_capabilities: {},
  desktop_list_windows: {},
  desktop_read_window: {},
  desktop_press: {},
  desktop_type: {},
  desktop_key: {},
  desktop_click_point: {},
  desktop_request_app: {},
  desktop_request_switch: {},
} as const satisfies Record<string, OperationRules>;

export type DeviceOperation = keyof typeof DEVICE_OPERATIONS;

export function isDeviceOperation(name: string): name is DeviceOperation {
  return Object.hasOwn(DEVICE_OPERATIONS, name);
}

export function rulesOf(name: DeviceOperation): OperationRules {
  return DEVICE_OPERATIONS[name];
}
