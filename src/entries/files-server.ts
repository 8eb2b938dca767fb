import { createFilesServer } from '../main/folders/files-server/files-server.ts';
import { createFilesServerTransport } from '../main/folders/files-server/files-server-transport.ts';

await createFilesServer(process.argv[2] ?? '0').connect(createFilesServerTransport());
