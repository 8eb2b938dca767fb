import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { name, version } from '../../package.json';
import { createLog } from '../main/log.ts';
import { dispatch } from '../main/start/dispatch.ts';
import { APP_DISPLAY_NAME, createStartup } from '../main/start/startup.ts';
import { surviveUnexpectedErrors } from '../main/start/unexpected-errors.ts';
import { createShell } from '../main/wiring/start-shell.ts';
import { createPlatform } from '../platform/create-platform.ts';

const { env } = process;
const mainScriptFolder = import.meta.dirname;

const platform = createPlatform({
  name,
  version,
  mainScriptFolder,
  displayName: APP_DISPLAY_NAME,
  iconPath: join(mainScriptFolder, 'assets', 'icon.png'),
  sealWithKeyFile: env.LARKPIN_LOCAL_SERVICES === '1',
  log: createLog(),
});
const startup = createStartup({ platform, env, exists: existsSync });
surviveUnexpectedErrors(process, platform.crashReporter);
void dispatch(startup, () => createShell(startup));
