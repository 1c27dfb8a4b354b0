// Every call to the outside goes through the system's network stack, only once the program is ready,
// and is noted once per component and host.

export type NetFetch = (component: string) => typeof fetch;

export interface NetFetchDeps {
  fetch: typeof fetch;
  isReady(): boolean;
  print?: (line: string) => void;
}

export function createNetFetch({ fetch: systemFetch, isReady, print = console.log }: NetFetchDeps): NetFetch {
  const noted = new Set<string>();

  return (component) => {
    if (!/^[a-z][a-z0-9-]*$/.test(component)) throw new TypeError('netFetch needs a component name');
    return async (resource, options) => {
      if (!isReady()) throw new Error('the network is not available before the app is ready');
      const host = URL.parse(resource instanceof Request ? resource.url : String(resource))?.host;
      const line = `[net] ${component} -> ${host} (system network)`;
      if (host && !noted.has(line)) {
        noted.add(line);
        print(line);
      }
      return systemFetch(resource, options);
    };
  };
}
