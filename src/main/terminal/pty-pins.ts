import type { PinTable } from '../../foundation/files/pinned-files.ts';

/**
 * The files of node-pty 1.1.0 that a packaged app ships, by operating system. Packaged Linux builds have no terminal.
 * A new version of the library needs new digests here.
 */
export const PTY_PINS: Readonly<Record<string, PinTable>> = {
  win32: {
    LICENSE: 'a3d60eaf32d2fb09c9d82ef39f14bd6e2c0f3ca7de30daa827486c0d6f8b6e9f',
    'lib/index.js': 'c1b82c92c4c63aaa8e8441fc5a291c4727cd3f3550666d2fec7250e0f6d4b173',
    'lib/windowsTerminal.js': 'c3a65716f53fed0135a8a633373d5f9c2ab092544d651f27ef0a67096dd3bcd9',
    'lib/terminal.js': '5ed5cd66a766afba4a04093284e999f8516d41936501839055800b10eca5d304',
    'lib/eventEmitter2.js': 'f1c14613aa90c10def4ca7238329270871997eb26f919f7074dc25533e3e75dd',
    'lib/windowsPtyAgent.js': '8636d16b38266112204061a22b135734177c242837982fd3a4055be726efa64a',
    'lib/windowsConoutConnection.js': '1440f70908fb1f55911ac8e936a1230f68a9c00c03096fcef6788eac6aad9d62',
    'lib/shared/conout.js': '6ae3b0532616da11aa2a11b4506bb89b0d40be005a9ea9fb369fb59eefdbda47',
    'lib/worker/conoutSocketWorker.js': '3e4bac095ac3870c3248a7302f5d10217de625f30c32b7000fe48a34788e47ac',
    'lib/utils.js': 'f75ad341c13fbf1a9a6605d7ee42dff5bbc5d43b7b381e413fb97eb1b8300beb',
    'prebuilds/win32-x64/conpty.node': 'ee8f4e6f4dad71939eecfda11de249400e34bfefe4c8b48af13f3b5476f4035b',
    'prebuilds/win32-x64/conpty/conpty.dll':
      '7c7430632052ff703540b68371ec43821820aa1335d8e11dfbcd9ff00e9daaed',
    'prebuilds/win32-x64/conpty/OpenConsole.exe':
      'd1fe7faa62f9e955e2ac2371f95d7e5513df4d496255097158f979c94782c5fc',
    'prebuilds/win32-arm64/conpty.node': '25a06916c5cb1a3aac7acc401424d8e6a6a9e8eea441a3604cd657a0619555cd',
    'prebuilds/win32-arm64/conpty/conpty.dll':
      'b6cca5f1081111f59e5255eec043d924ebd11a86d09986c0d121b680540b3380',
    'prebuilds/win32-arm64/conpty/OpenConsole.exe':
      'b7763ba27e80d5e84f9e60d1368ec2ddb25dfd10283336c0c9f3f252d35cb2f8',
  },
  darwin: {
    LICENSE: 'a3d60eaf32d2fb09c9d82ef39f14bd6e2c0f3ca7de30daa827486c0d6f8b6e9f',
    'lib/index.js': 'c1b82c92c4c63aaa8e8441fc5a291c4727cd3f3550666d2fec7250e0f6d4b173',
    'lib/unixTerminal.js': 'a62e3a60c3bc1b0e7261f58284856df748dcee6761a2bc7a5a5ba98b22660473',
    'lib/terminal.js': '5ed5cd66a766afba4a04093284e999f8516d41936501839055800b10eca5d304',
    'lib/eventEmitter2.js': 'f1c14613aa90c10def4ca7238329270871997eb26f919f7074dc25533e3e75dd',
    'lib/utils.js': 'f75ad341c13fbf1a9a6605d7ee42dff5bbc5d43b7b381e413fb97eb1b8300beb',
    'prebuilds/darwin-x64/pty.node': 'edab585d5c5c7bf35143a7a53b7d72652e90723b5f9635dfd55b2333f7069198',
    'prebuilds/darwin-x64/spawn-helper': '46a4455777c6122d7e71cd706ea4b37b19bedd297684be8b6dabb833ff2a3965',
    'prebuilds/darwin-arm64/pty.node': 'e6457d66f45af3facd02920a5b212164e80fe0bb758afe6e6eab1eceeba3fc9a',
    'prebuilds/darwin-arm64/spawn-helper': '21c589109bca43e287df884f3c34ab888033a83927ea7d273949ac5030583f26',
  },
};
