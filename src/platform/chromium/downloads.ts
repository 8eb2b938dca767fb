import { copyFile, mkdir, rename, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { tempBeside } from '../../foundation/files/temp-names.ts';
import { errorCode } from '../../foundation/text/failures.ts';
import type { AppWindow, Dialogs, Download, PageContents } from '../contract.ts';
import { createSignal } from '../signal.ts';
import type { Browser } from './browser.ts';

export interface DownloadsDeps {
  /** Where files wait until the person has said where they go. */
  waitingFolder(): string;
  downloadsFolder(): string;
  dialogs: Pick<Dialogs, 'save' | 'errorBox'>;
  /** The page that this frame is part of, or null. */
  pageOfFrame(frameId: string): PageContents | null;
  windowOf(contents: PageContents): AppWindow | null;
  log(line: string): void;
}

/** Every download asks where it goes while it runs, and lands there whole or not at all. */
export function createDownloads(deps: DownloadsDeps) {
  const { waitingFolder, downloadsFolder, dialogs, pageOfFrame, windowOf, log } = deps;
  const started = createSignal<[Download]>();
  const running = new Map<string, (completed: boolean) => void>();

  async function receive(
    browser: Browser,
    guid: string,
    url: string,
    name: string,
    source: PageContents | null,
  ) {
    const ended = new Promise<boolean>(resolve => running.set(guid, resolve));
    const waiting = join(waitingFolder(), guid);
    let defaultPath = join(downloadsFolder(), basename(name) || 'download');
    started.emit({
      suggestedName: name,
      url,
      source,
      setDefaultPath(path) {
        defaultPath = path;
      },
    });
    const window = source && windowOf(source);
    try {
      const { filePath } = await dialogs.save(window, { defaultPath });
      if (!filePath) {
        await browser.connection.send('Browser.cancelDownload', { guid }).catch(() => {});
        return;
      }
      if (!(await ended)) throw new Error('The transfer broke off.');
      await move(waiting, filePath);
    } catch (error) {
      log(`a download failed: ${error}`);
      void dialogs.errorBox(
        'The file could not be saved',
        `${basename(name)} was not downloaded. Try again.`,
      );
    } finally {
      running.delete(guid);
      await rm(waiting, { force: true });
    }
  }

  return {
    onStarted: started.on,
    async follow(browser: Browser) {
      const { connection } = browser;
      await rm(waitingFolder(), { recursive: true, force: true });
      await mkdir(waitingFolder(), { recursive: true, mode: 0o700 });
      connection.on('Browser.downloadWillBegin', ({ guid, url, suggestedFilename, frameId }) => {
        void receive(browser, guid, url, suggestedFilename, pageOfFrame(frameId));
      });
      connection.on('Browser.downloadProgress', ({ guid, state }) => {
        if (state !== 'inProgress') running.get(guid)?.(state === 'completed');
      });
      await Promise.all([
        connection.send('Browser.setDownloadBehavior', {
          behavior: 'allowAndName',
          downloadPath: waitingFolder(),
          eventsEnabled: true,
        }),
        // The browser would show a file that is about to move, and where it waits.
        browser.evaluate('chrome.downloads.setUiOptions({ enabled: false })'),
      ]);
    },
  };
}

async function move(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    // The two lie on different disks. A file that this one replaces stays until all of it has arrived.
    if (errorCode(error) !== 'EXDEV') throw error;
    const part = tempBeside(to);
    try {
      await copyFile(from, part);
      await rename(part, to);
    } finally {
      await rm(part, { force: true });
    }
  }
}
