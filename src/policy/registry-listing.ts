/** Readers of what `reg.exe query` prints. */

/** Joins the entries of a REG_MULTI_SZ value in the listing; no sensible entry holds it. */
export const MULTI_SZ_SEPARATOR = '\u001f';

const HIVE_NAMES: Readonly<Record<string, string>> = {
  HKLM: 'HKEY_LOCAL_MACHINE',
  HKCU: 'HKEY_CURRENT_USER',
};

export type RegistryValue = string | number | string[];

export interface RegValueLine {
  name: string;
  type: string;
  data: string;
}

export const regValueLines = (output: string): RegValueLine[] =>
  linesOf(output).flatMap(line => valueLine(line) ?? []);

/** The values of a listing by name. */
export function parseRegQuery(output: string, separator = MULTI_SZ_SEPARATOR): Record<string, RegistryValue> {
  return Object.fromEntries(
    regValueLines(output).map(({ name, type, data }) => [name, readData(type, data, separator)]),
  );
}

function readData(type: string, data: string, separator: string): RegistryValue {
  switch (type) {
    case 'REG_DWORD':
    case 'REG_QWORD':
      return Number.parseInt(data, 16);
    case 'REG_MULTI_SZ':
      return data.split(separator).filter(entry => entry !== '');
    default:
      return data;
  }
}

/** Value names are compared without letter case. */
export const regName = (name: string) => name.toLowerCase();

export function regValue(
  values: Readonly<Record<string, RegistryValue>>,
  name: string,
): RegistryValue | undefined {
  return Object.entries(values).find(([key]) => regName(key) === regName(name))?.[1];
}

/** The texts of one value name across a recursive listing, each with the key it stands under. */
export function regStringValuesByKey(output: string, name: string): { key: string; value: string }[] {
  const found: { key: string; value: string }[] = [];
  let key = '';
  for (const line of linesOf(output)) {
    if (/^HKEY_/i.test(line)) {
      key = line.trim();
      continue;
    }
    const value = valueLine(line);
    if (value && regName(value.name) === regName(name) && /^REG_(EXPAND_)?SZ$/.test(value.type)) {
      found.push({ key, value: value.data });
    }
  }
  return found;
}

export const regStringValues = (output: string, name: string) =>
  regStringValuesByKey(output, name).map(({ value }) => value);

/** A key as listings name it: the hive spelled out, in lower case for comparing. */
export function listedName(key: string): string {
  const [hive = '', ...rest] = key.split('\\');
  return [HIVE_NAMES[hive] ?? hive, ...rest].join('\\').toLowerCase();
}

export const listsSubkey = (output: string, key: string) => listedKeys(output).includes(listedName(key));

export const listsAnySubkey = (output: string, key: string) =>
  listedKeys(output).some(line => line.startsWith(`${listedName(key)}\\`));

export const listsSubkeyOtherThan = (output: string, key: string, except: string) =>
  listedKeys(output).some(line => line.startsWith(`${listedName(key)}\\`) && line !== listedName(except));

const linesOf = (output: string) => output.split(/\r?\n/);
const listedKeys = (output: string) => linesOf(output).map(line => line.trim().toLowerCase());

/** Data may hold any character but a line end, so a stray one never hides a value. */
function valueLine(line: string): RegValueLine | null {
  const [fits, name = '', type = '', data = ''] = /^\s{2,}(\S+)\s+(REG_\w+)(?: {4}(.*))?$/s.exec(line) ?? [];
  return fits === undefined ? null : { name, type, data };
}
