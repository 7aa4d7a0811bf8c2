/**
 * The headless browser grants pages what they ask for, so these handlers are only kept. A test of
 * refused permissions needs the real desktop shell.
 */
const handlers: Record<string, unknown> = {};
const keep = (name: string) => (handler: unknown) => {
  handlers[name] = handler;
};

const defaultSession = {
  setPermissionRequestHandler: keep("request"),
  setPermissionCheckHandler: keep("check"),
  setDevicePermissionHandler: keep("device"),
  setDisplayMediaRequestHandler: keep("display-media"),
  setSpellCheckerEnabled: () => {},
  clearCache: async () => {},
  fetch: (input: string | Request, init?: RequestInit) => fetch(input, init),
};

export const session = { defaultSession, fromPartition: () => defaultSession };
