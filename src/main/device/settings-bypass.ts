/*
 * Answers per principal key whether Bypass is on and whether that person left it, from two places:
 * the settings record and a separate revocations file. Turning on saves to the settings first and
 * then clears the person's revocations. Turning off saves to the settings, and goes to the
 * revocations when that save fails. Both getters ask the revocations first, so an entry there wins
 * over the settings.
 */
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { writeFileAtomicallySync } from '../../foundation/files/atomic-write-sync.ts';
import { errorCode, failureClass } from '../../foundation/text/failures.ts';
import { isRecord, isStringArray, stringsOf } from '../../foundation/text/value-guards.ts';
import type { BypassStore } from '../../policy/held-bypass-record.ts';
import type { SettingsRecord } from './settings-record.ts';

export interface BypassSettingsDeps {
  record: SettingsRecord;
  /** Keeps what the settings file did not take, and outranks it. */
  revocationsFile: string;
  log(line: string): void;
}

/** Principal keys of persons who turned Bypass off, and of those who left it. */
interface Revocations {
  bypassOff: string[];
  bypassLeft: string[];
}

/** Each person's Bypass. Whatever cannot be read or saved leaves it off. */
export function createBypassSettings({ record, revocationsFile, log }: BypassSettingsDeps): BypassStore {
  /** Null when the file is there and cannot be read: then everyone's Bypass is off. */
  function readRevocations(): Revocations | null {
    try {
      return revocationsFrom(JSON.parse(readFileSync(revocationsFile, 'utf8')));
    } catch (failure) {
      // No file is the ordinary state and revokes nothing; broken JSON or any other read error
      // gives null, as a wrong shape does.
      return errorCode(failure) === 'ENOENT' ? { bypassOff: [], bypassLeft: [] } : null;
    }
  }

  function reviseRevocations(change: (revocations: Revocations) => Revocations): boolean {
    const revocations = readRevocations();
    // Writing here would replace revocations that nobody could read, so the file stays as it
    // stands.
    if (!revocations) return false;
    try {
      mkdirSync(dirname(revocationsFile), { recursive: true });
      writeFileAtomicallySync(revocationsFile, `${JSON.stringify(change(revocations))}\n`, 0o600);
      return true;
    } catch (failure) {
      log(`device revocations were not saved: ${errorCode(failure) ?? failureClass(failure)}`);
      return false;
    }
  }

  function turnOn(principal: string): boolean {
    const revocations = readRevocations();
    // Refused before anything is saved: while the revocations cannot be read, Bypass is off
    // whatever the settings say.
    if (!revocations) return false;
    const saved = record.save(stored => ({
      bypass: withLast(stored.bypass, principal),
      bypassLeft: without(stored.bypassLeft, principal),
    }));
    if (!saved) return false;
    const revoked = [...revocations.bypassOff, ...revocations.bypassLeft].includes(principal);
    if (!revoked) return true;
    // If this write fails the answer is false, and the old revocation still outranks the settings
    // just saved.
    return reviseRevocations(({ bypassOff, bypassLeft }) => ({
      bypassOff: without(bypassOff, principal),
      bypassLeft: without(bypassLeft, principal),
    }));
  }

  function turnOff(principal: string): boolean {
    // Must come before the save, which takes the principal out of the list that this looks at.
    const departs = mayHaveBypass(principal);
    const left = (list: unknown) => (departs ? withLast(list, principal) : stringsOf(list));
    const saved = record.save(stored => ({
      bypass: without(stored.bypass, principal),
      bypassLeft: left(stored.bypassLeft),
    }));
    if (!saved) {
      reviseRevocations(({ bypassOff, bypassLeft }) => ({
        bypassOff: withLast(bypassOff, principal),
        bypassLeft: left(bypassLeft),
      }));
    }
    // Speaks for the settings alone: false even when the revocations took the turn-off instead.
    return saved;
  }

  function mayHaveBypass(principal: string): boolean {
    try {
      return stringsOf(record.readOrThrow().bypass).includes(principal);
    } catch {
      // Unreadable settings may have named the person, so the turn-off counts as leaving.
      return true;
    }
  }

  return {
    bypass(principal) {
      const revocations = readRevocations();
      if (!revocations || revocations.bypassOff.includes(principal)) return false;
      return stringsOf(record.read().bypass).includes(principal);
    },
    bypassLeft(principal) {
      const revocations = readRevocations();
      if (!revocations || revocations.bypassLeft.includes(principal)) return true;
      return stringsOf(record.read().bypassLeft).includes(principal);
    },
    setBypass: (principal, on) => (on ? turnOn(principal) : turnOff(principal)),
  };
}

function revocationsFrom(value: unknown): Revocations | null {
  if (!isRecord(value)) return null;
  // `bypassLeft` may be missing, but a file without `bypassOff` is refused as a whole.
  const { bypassOff, bypassLeft = [] } = value;
  return isStringArray(bypassOff) && isStringArray(bypassLeft) ? { bypassOff, bypassLeft } : null;
}

const without = (list: unknown, principal: string) => stringsOf(list).filter(entry => entry !== principal);
/**
 * Removing first keeps a principal from standing in the list twice.
 */
const withLast = (list: unknown, principal: string) => [...without(list, principal), principal];
