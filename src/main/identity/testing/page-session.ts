import type { LocalServices } from '../../../../local-services/create-local-services.ts';
import { createTestBrowser } from '../../../../local-services/testing/test-computer.ts';
import type { WebSession } from '../../../platform/contract.ts';

/** The app's browser session at the local services, signed in as the person. */
export async function createPageSession(services: LocalServices, person?: string) {
  const browser = createTestBrowser(services);
  if (person) await browser.signIn(person);
  const session: Pick<WebSession, 'request'> = {
    async request({ url, ...options }) {
      const answer = await browser.request(url, options);
      return { status: answer.status, location: answer.headers.get('location') };
    },
  };
  return {
    session,
    cookies: browser.cookies,
    signIn: browser.signIn,
    /** An access token that the page could hold. */
    token: browser.token,
    authCookies: async () => [...browser.cookies].map(([name, value]) => ({ name, value })),
  };
}
