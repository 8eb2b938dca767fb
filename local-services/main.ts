/**
 * The local services as a process of their own. The first line that it writes is a JSON object: the environment
 * with which the app finds them. It ends with its standard input, so that it never outlives who started it.
 */
import { join } from 'node:path';
import { createLocalServices } from './create-local-services.ts';

/** Kept ports keep the page's own storage and the sign-in over restarts. */
const PORTS = { auth: 47_811, api: 47_812, workspace: 47_813 };

const folder = process.env.LARKPIN_LOCAL_SERVICES_FOLDER;
const stateFile = folder ? { stateFile: join(folder, 'local-services.json') } : {};
const services = await createLocalServices({ ports: PORTS, ...stateFile }).catch(error => {
  if (error.code !== 'EADDRINUSE') throw error;
  return createLocalServices(stateFile);
});
console.log(JSON.stringify(services.env));

process.stdin.resume().once('end', () => void services.close().then(() => process.exit(0)));
