import { once } from "node:events";
import { ThreadPool } from "@kyr/node-kit/limited-threads.ts";
import { accountRoutes } from "./account/account-routes.ts";
import { createAccounts } from "./account/accounts.ts";
import { createApiTokens } from "./account/api-tokens.ts";
import { createAuthorize } from "./account/authorize.ts";
import { ACCESS_TOKEN_SECONDS, createGrants } from "./account/grants.ts";
import { oauthRoutes } from "./account/oauth-routes.ts";
import { billingRoutes } from "./billing/billing-routes.ts";
import {
  INSTANCE_PATH,
  isAtAddress,
  listenAtOwnAddress,
  originOf,
  proofOf,
} from "./data/address.ts";
import { type Account, openStore, type Store } from "./data/state.ts";
import { documentRoutes } from "./documents/document-routes.ts";
import type { UploadReaders } from "./documents/upload-reader.ts";
import { gatewayRoutes } from "./gateway/gateway-routes.ts";
import { createPeople } from "./pages/person-form.ts";
import { reportRoutes } from "./reports/report-routes.ts";
import { type Endpoint, Faults } from "./server/faults.ts";
import { createListener, type Service } from "./server/listener.ts";
import type { Route } from "./server/route.ts";
import { feedRoutes } from "./updates/feed-routes.ts";
import { handshakeRoutes } from "./viewer/handshake-routes.ts";

export interface LocalServicesOptions {
  /** Holds the accounts, their use and the server's address; private to the person. */
  dataFolder: string;
  /** How long an access token works, for tests that need one to expire. Default: an hour. */
  accessTokenSeconds?: number;
}

export interface LocalServices {
  /** Where every service answers, without a slash at the end. */
  readonly origin: string;
  readonly dataFolder: string;
  /** What tests have planned to go wrong. */
  readonly faults: Faults;
  /** The accounts as they are now. A test may change them, such as to use up an allowance. */
  readonly accounts: readonly Account[];
  /** How many requests an endpoint has had since the start, those under a fault included. */
  requestCount(endpoint: Endpoint): number;
  /** Stops at once: open connections are cut, what has been saved stays. */
  close(): Promise<void>;
}

/**
 * Starts the cloud services on this machine: sign-in, account, plans, the document API, the AI
 * gateway with the judge, the hosted viewer's handshake, the trace relay, the crash ingest and the
 * update feed. Throws with `AlreadyRunningError` while another server, in any process, serves the
 * same folder.
 */
export async function startLocalServices(options: LocalServicesOptions): Promise<LocalServices> {
  const { dataFolder } = options;
  const service = Promise.withResolvers<Service>();
  const server = createListener(service.promise);
  const address = await listenAtOwnAddress(server, dataFolder);
  const origin = originOf(address.port);

  const stopListening = async () => {
    const closed = once(server, "close");
    server.close();
    server.closeAllConnections();
    await closed;
  };
  const store = await openStore(dataFolder, () => isAtAddress(dataFolder, address)).catch(
    async (error: unknown) => {
      service.reject(error);
      await stopListening();
      throw error;
    },
  );

  const readers: UploadReaders = new ThreadPool(
    new URL("./documents/upload-reader.ts", import.meta.url),
  );
  const routes = routesOf(store, readers, origin, address.instance, options);
  const faults = new Faults(routes.map(({ method, path }) => `${method} ${path}`));
  const counts = new Map<Endpoint, number>();
  const onRequest = (endpoint: Endpoint) => counts.set(endpoint, (counts.get(endpoint) ?? 0) + 1);
  service.resolve({ routes, faults, onRequest });

  let closing: Promise<void> | undefined;
  return {
    origin,
    dataFolder,
    faults,
    accounts: store.state.accounts,
    requestCount: (endpoint) => counts.get(endpoint) ?? 0,
    close: () =>
      (closing ??= store
        .close()
        .finally(stopListening)
        .finally(() => readers.close())),
  };
}

/** Every service of this machine's cloud; a further one adds its routes here. */
function routesOf(
  store: Store,
  readers: UploadReaders,
  origin: string,
  instance: string,
  { dataFolder, accessTokenSeconds = ACCESS_TOKEN_SECONDS }: LocalServicesOptions,
): Route[] {
  const accounts = createAccounts(store);
  const people = createPeople(accounts);
  const grants = createGrants({ store, origin, accessTokenSeconds });
  const apiTokens = createApiTokens(store);
  const authorize = createAuthorize(accounts, grants, apiTokens);
  return [
    {
      method: "GET",
      path: INSTANCE_PATH,
      handle: ({ url }) => ({
        status: 200,
        body: proofOf(instance, url.searchParams.get("challenge") ?? ""),
      }),
    },
    ...oauthRoutes(grants, people, origin),
    ...accountRoutes(authorize, apiTokens),
    ...billingRoutes(store, authorize, people, origin),
    ...gatewayRoutes(store, authorize),
    ...documentRoutes(store, authorize, readers),
    ...handshakeRoutes(store, authorize),
    ...reportRoutes(dataFolder),
    ...feedRoutes(dataFolder),
  ];
}
