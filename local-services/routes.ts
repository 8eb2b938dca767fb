/**
 * Every request that the services know. Tests name them to make one fail, or to look at what arrived.
 */
export const ROUTES = {
  // The authorization server
  authorize: 'GET /connect/authorize',
  token: 'POST /connect/token',
  revocation: 'POST /connect/revocation',
  userInfo: 'GET /connect/userinfo',
  signInPage: 'GET /sign-in',
  signIn: 'POST /sign-in',
  signOut: 'GET /sign-out',
  externalPage: 'GET /connect/external/:provider',
  externalSignIn: 'POST /connect/external/:provider',
  registrationPage: 'GET /connect/external/registration/:provider',
  registrationSignIn: 'POST /connect/external/registration/:provider',

  // The API, as the person's computer uses it
  challenge: 'POST /v1/devices/challenges',
  registerDevice: 'POST /v1/devices',
  nonce: 'POST /v1/devices/:device/nonces',
  callStream: 'GET /v1/devices/:device/calls',
  accept: 'POST /v1/devices/:device/calls/:call/accept',
  result: 'POST /v1/devices/:device/calls/:call/result',
  managedSettings: 'PUT /v1/devices/:device/managed-settings',

  // The API, as the workspace page uses it
  devices: 'GET /v1/devices',
  removeDevice: 'DELETE /v1/devices/:device',
  callDevice: 'POST /v1/devices/:device/calls',
  notifyDevice: 'POST /v1/devices/:device/attention',

  // The workspace
  workspacePage: 'GET /',
  workspaceFile: 'GET /:file',
} as const;

export type Route = (typeof ROUTES)[keyof typeof ROUTES];
