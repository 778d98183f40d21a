import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { writePrivateFile } from "./private-file.ts";
import { newSecret } from "./secrets.ts";

/** An amount in millionths of a US dollar, so that sums stay exact. */
const MicroUsd = z.int();
const Time = z.number().describe("milliseconds since the epoch");
const Product = z.enum(["processor", "data_extraction", "viewer", "ai_gateway"]);
const Hash = z.string().describe("of a secret that is itself not kept");

const AccountSchema = z.object({
  id: z.string(),
  organizationId: z.string(),
  email: z.string(),
  passwordHash: Hash,
  plan: z.object({ id: z.string(), period: z.enum(["monthly", "annual"]) }),
  usage: z.object({
    month: z.string().describe('the month that the other members count, such as "2027-03"'),
    spentOn: z.partialRecord(Product, MicroUsd),
    viewerSessions: z.int(),
    fromAllowance: MicroUsd,
    fromWallet: MicroUsd,
    toppedUp: MicroUsd,
  }),
  /** What is left in the pay-as-you-go wallet; absent until it is set up. */
  walletBalance: MicroUsd.optional(),
});

const StateSchema = z.object({
  version: z.literal(1),
  signingKey: z.string().describe("signs the access tokens"),
  accounts: z.array(AccountSchema),
  /** The browsers in which people have signed in, with the accounts that each may use. */
  browsers: z.array(z.object({ hash: Hash, accountIds: z.array(z.string()), expiresAt: Time })),
  /** One entry for each app that was signed in; it lives as long as its refresh token. */
  grants: z.array(
    z.object({
      id: z.string(),
      accountId: z.string(),
      clientId: z.string(),
      scopes: z.array(z.string()),
      refreshHash: Hash,
      expiresAt: Time,
    }),
  ),
  apiTokens: z.array(
    z.object({
      id: z.string(),
      accountId: z.string(),
      name: z.string(),
      hash: Hash,
      scopes: z.array(z.string()),
      createdAt: Time,
      expiresAt: Time.optional(),
    }),
  ),
});

export type ProductName = z.infer<typeof Product>;
export type Account = z.infer<typeof AccountSchema>;
export type State = z.infer<typeof StateSchema>;

/** The services' data: plain records in memory, kept in one private file. */
export interface Store {
  readonly state: State;
  /** Resolves when everything that `state` holds at the time of the call is on disk. */
  save(): Promise<void>;
  /** Saves a last time. Later saves fail, so that another server can take over the file. */
  close(): Promise<void>;
}

/**
 * Saves what need not be on disk before the work goes on: a full disk only delays it to the next save.
 * Returns whether it is on disk.
 */
export async function trySave(store: Store): Promise<boolean> {
  try {
    await store.save();
    return true;
  } catch (error) {
    if (!(error as NodeJS.ErrnoException).code) throw error;
    console.error(`[local-services] The data can't be saved now: ${error}`);
    return false;
  }
}

/** `isOwner` tells before each save whether the folder is still this server's to write. */
export async function openStore(folder: string, isOwner: () => Promise<boolean>): Promise<Store> {
  const path = join(folder, "state.json");
  const state = (await readState(path)) ?? emptyState();
  let writing = Promise.resolve();
  let next: Promise<void> | undefined;
  let isClosed = false;

  const write = async () => {
    next = undefined;
    if (!(await isOwner())) {
      throw new Error("Another copy of the local services has taken over their data.");
    }
    return writePrivateFile(path, `${JSON.stringify(state, null, 2)}\n`);
  };
  async function save() {
    if (isClosed) throw new Error("The local services are closing.");
    // Calls during a write share the one that follows it.
    if (!next) {
      next = writing.then(write);
      writing = next.catch(() => {});
    }
    return next;
  }
  return {
    state,
    save,
    async close() {
      const saved = save();
      isClosed = true;
      await saved;
    },
  };
}

function emptyState(): State {
  return {
    version: 1,
    signingKey: newSecret(),
    accounts: [],
    browsers: [],
    grants: [],
    apiTokens: [],
  };
}

async function readState(path: string): Promise<State | undefined> {
  const text = await readFile(path, "utf8").catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return undefined;
    throw error;
  });
  // A power failure can leave an empty file.
  if (!text) return undefined;
  try {
    return StateSchema.parse(JSON.parse(text));
  } catch (cause) {
    throw new Error(
      `The local services can't read their data in ${path}. Mend the file, or move it away to start afresh.`,
      { cause },
    );
  }
}
