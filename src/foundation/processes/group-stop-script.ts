import { shellQuote } from '../text/shell-quote.ts';

/** Bash text for an exit trap: kills every job of the shell. Its list reads "[1]+  Running   sleep 9 &". */
export const JOBS_STOP = `while IFS='[]' read -r before job _; do
  [[ -z $before && $job == [0-9]* ]] && kill -KILL "%$job" 2>/dev/null || :
done <<< "$(jobs)"`;

/** Waits for a byte or the end of its input, then kills the process group named by its first argument. */
const WATCHER = 'read -r -n 1; kill -KILL -- "-$1" 2>/dev/null';

/**
 * Wraps a bash script for a stop by closed input: the caller keeps a pipe open as standard input, and once that
 * closes the command's whole process group is killed. The shell must lead its group. The script itself reads
 * no input.
 */
export function withGroupStop(script: string, stopJobs = true): string {
  // Without the explicit input a background program would get an empty one and kill the group at once.
  return `"$BASH" -c ${shellQuote(WATCHER)} larkpin-group-stop "$$" <&0 &
disown
trap "kill -KILL $! 2>/dev/null" EXIT
(${stopJobs ? ` trap ${shellQuote(JOBS_STOP)} EXIT;` : ''} eval ${shellQuote(script)} ) </dev/null`;
}
