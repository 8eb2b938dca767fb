/*
 * Describes the operations that a person can send to the device as forms, and turns a filled-in
 * form back into a call. The table groups the forms by purpose. What is offered from it is cut
 * down to the operations that the device knows, while a last, generic form takes a name and JSON
 * arguments. A form supplies fields to show and fixed values to add, and both meet again when the
 * arguments are built from the entered strings.
 */
import { isDeviceOperation } from '../../src/executor/operation-table.ts';

/** One argument of an operation, as the form asks for it. */
export interface Field {
  /**
   * The key under which the value is looked up in the filled-in form, and under which it is sent
   * as an argument.
   */
  name: string;
  label: string;
  /** "command" becomes the words that run it in a shell. */
  kind: 'text' | 'long' | 'number' | 'command' | 'json';
  /**
   * What the field starts with. It is text for every kind, numbers and JSON included, because
   * values are converted only when the arguments are built.
   */
  initial?: string;
  /** Completed with the files that earlier answers named. */
  isPath?: true;
}

/**
 * One operation with what the person fills in and what is added unseen. Its fields must have
 * different names, since the values are collected in one object by name.
 */
export interface OperationForm {
  /** Empty for the form that takes any name. */
  name: string;
  label: string;
  fields: readonly Field[];
  /** Arguments that the person need not think about. */
  fixed?: Record<string, unknown>;
}

/**
 * Shared by the forms that work on one file. An operation that calls this argument something else
 * spreads it and replaces the name, as "verify_file_exists" does with "path".
 */
const path: Field = { name: 'rel_path', label: 'File', kind: 'text', isPath: true };
/**
 * Spread or used whole as the fixed arguments. Forms share this one object, so nothing may write
 * to it; building arguments copies it.
 */
const inFolder = { area: 'root' };
/**
 * The same three fields serve a command that is waited for and one in the background, which puts
 * the job in front of them.
 */
const command: readonly Field[] = [
  { name: 'cmd', label: 'Command', kind: 'command' },
  { name: 'cwd', label: 'In folder', kind: 'text', initial: '.', isPath: true },
  { name: 'timeout_s', label: 'Seconds at most', kind: 'number', initial: '60' },
];
const job: Field = { name: 'id', label: 'Job', kind: 'text', initial: 'job-1' };

/** For the operations that a person can make sense of. Any other is sent by its name. */
const FORMS: Record<string, readonly OperationForm[]> = {
  Files: [
    {
      name: 'fs_list_dir',
      label: 'List a folder',
      fields: [{ name: 'rel_dir', label: 'Folder', kind: 'text', initial: '.', isPath: true }],
      fixed: inFolder,
    },
    {
      name: 'fs_read_text',
      label: 'Read a text file',
      fields: [path, { name: 'max_chars', label: 'Characters at most', kind: 'number', initial: '20000' }],
      fixed: inFolder,
    },
    {
      name: 'fs_read_bytes_b64_range',
      label: 'Read bytes of a file',
      fields: [
        path,
        { name: 'offset', label: 'From byte', kind: 'number', initial: '0' },
        { name: 'max_bytes', label: 'Bytes at most', kind: 'number', initial: '4096' },
      ],
      fixed: inFolder,
    },
    {
      name: 'fs_write',
      label: 'Write a file',
      fields: [path, { name: 'content', label: 'Text', kind: 'long' }],
      fixed: { ...inFolder, diagnose: true },
    },
    {
      name: 'fs_create',
      label: 'Create a file that is not there yet',
      fields: [path, { name: 'content', label: 'Text', kind: 'long' }],
      fixed: inFolder,
    },
    { name: 'fs_ensure_dir', label: 'Create a folder', fields: [path], fixed: inFolder },
    { name: 'fs_delete', label: 'Delete a file', fields: [path], fixed: inFolder },
    {
      name: 'verify_file_exists',
      label: 'See whether a file is there',
      fields: [{ ...path, name: 'path' }],
      fixed: inFolder,
    },
    { name: 'resolve_path', label: 'See where a path leads', fields: [path], fixed: inFolder },
    {
      name: 'fingerprint_files',
      label: 'Fingerprint files',
      fields: [{ name: 'paths', label: 'Files', kind: 'json', initial: '[{ "path": "", "area": "root" }]' }],
    },
  ],
  Search: [
    {
      name: 'fs_grep',
      label: 'Search in files',
      fields: [
        { name: 'pattern', label: 'Regular expression', kind: 'text' },
        { name: 'search_path', label: 'In folder', kind: 'text', isPath: true },
      ],
      fixed: {
        ...inFolder,
        after_path: '',
        after_line: 0,
        limits: {
          max_results: 200,
          max_files: 20_000,
          max_file_bytes: 2_000_000,
          line_chars: 300,
          budget_s: 15,
          search_timeout_s: 5,
        },
      },
    },
    {
      name: 'fs_glob',
      label: 'Find files by name',
      fields: [{ name: 'pattern', label: 'Names like', kind: 'text', initial: '**/*.md' }],
      fixed: { ...inFolder, after_path: '', max_results: 200 },
    },
  ],
  Commands: [
    { name: 'os_exec', label: 'Run a command', fields: command, fixed: inFolder },
    {
      name: 'bg_start',
      label: 'Start a command in the background',
      fields: [job, ...command],
      fixed: inFolder,
    },
    { name: 'bg_read', label: 'Read what a background command wrote', fields: [job], fixed: inFolder },
    { name: 'bg_stop', label: 'Stop a background command', fields: [job] },
    { name: 'bg_stop_all', label: 'Stop every background command', fields: [] },
  ],
  'This computer': [
    { name: 'device_capabilities', label: 'See what this computer can do', fields: [] },
    { name: 'repository_config', label: "Read the folder's settings", fields: [], fixed: inFolder },
    { name: 'mcp_servers', label: "List the folder's MCP servers", fields: [], fixed: inFolder },
  ],
};

/** The forms of what the app's device can do, by group. */
export const OPERATIONS = Object.entries(FORMS)
  .map(([group, forms]) => ({ group, forms: forms.filter(({ name }) => isDeviceOperation(name)) }))
  .filter(({ forms }) => forms.length > 0);

/**
 * Recognised by being this very object, not by its empty name. Its two field names are read back
 * when the arguments are built, so they have to stay "name" and "arguments".
 */
export const ANY_OPERATION: OperationForm = {
  name: '',
  label: 'Any operation, by its name',
  fields: [
    { name: 'name', label: 'Operation', kind: 'text', initial: 'fs_list_tree' },
    { name: 'arguments', label: 'Arguments', kind: 'json', initial: '{ "area": "checkpoints" }' },
  ],
};

/**
 * Taken from the whole table, not from the filtered groups, so a form is found by name even when
 * the device does not offer its operation.
 */
const ALL = [...Object.values(FORMS).flat(), ANY_OPERATION];

/**
 * A name without a form of its own gets the generic one, so the caller has a form to show in any
 * case.
 */
export const operationNamed = (name: string): OperationForm =>
  ALL.find(operation => operation.name === name) ?? ANY_OPERATION;

/** The arguments that a filled-in form stands for. Throws a sentence for a field that says nothing usable. */
export function argumentsOf(
  operation: OperationForm,
  values: Record<string, string>,
): { name: string; args: Record<string, unknown> } {
  // A field that the values do not mention counts as empty text and still goes through its
  // conversion.
  const given = operation.fields.map(field => [field.name, valueFrom(field, values[field.name] ?? '')]);
  // Fields come last and so win over a fixed argument of the same name. Listing the folder "."
  // gives { area: 'root', rel_dir: '.' }.
  const args = { ...operation.fixed, ...Object.fromEntries(given) };
  if (operation !== ANY_OPERATION) return { name: operation.name, args };
  // Here the person's own entries are the call: the name "fs_list_tree" with '{ "area":
  // "checkpoints" }' becomes that name with that object as its arguments, and nothing is added.
  return { name: String(args.name), args: args.arguments as Record<string, unknown> };
}

function valueFrom({ kind, label }: Field, text: string): unknown {
  switch (kind) {
    case 'number':
      return Number(text);
    case 'command':
      // The whole text stays one argument, and the shell splits it. So "ls | wc -l" becomes
      // ['bash', '-lc', 'ls | wc -l'], and the pipe works.
      return ['bash', '-lc', text];
    case 'json':
      try {
        return JSON.parse(text);
      } catch {
        // Names the field by its label, because this sentence is meant for the person and not for
        // a log.
        throw new Error(`"${label}" is not valid JSON.`);
      }
    default:
      return text;
  }
}
