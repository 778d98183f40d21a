import { readFileSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { homedir } from "node:os";
import { join } from "node:path";
import { readBytes } from "./socket-reader.ts";

/** The root window property that a window manager sets, and the type of its value. */
const MANAGER_PROPERTY = "_NET_SUPPORTING_WM_CHECK";
const WINDOW_TYPE = 33;
/** The property in which a window names its process, and the type of its value. */
const PROCESS_PROPERTY = "_NET_WM_PID";
const CARDINAL_TYPE = 6;

/** The events of a window that was shown, or that got its frame from the window manager. */
const SHOWN_EVENTS = [19, 21];

/** The numbers of the requests to the display. */
const REQUESTS = {
  changeAttributes: 2,
  internAtom: 16,
  changeProperty: 18,
  deleteProperty: 19,
  getProperty: 20,
  setFocus: 42,
  getFocus: 43,
};

/** Names the event mask among a window's attributes. */
const EVENT_MASK = 1 << 11;
/** In an event mask: whatever happens to the window's children. */
const CHILDREN_EVENTS = 1 << 19;

const COOKIE = "MIT-MAGIC-COOKIE-1";

/** How long an answer may take. */
const ANSWER_TIME_MS = 1_000;
/** How long a browser may take to open its window. */
const OPENING_TIME_MS = 60_000;

/**
 * Whether the system gives windows a title bar. Only an X display may lack a window manager; one
 * that can't be queried is assumed to have one.
 */
export async function hasWindowManager(): Promise<boolean> {
  const isManaged = await askDisplay(
    async (socket, root) =>
      (await readProperty(socket, root, MANAGER_PROPERTY, WINDOW_TYPE)) !== undefined,
  );
  return isManaged ?? true;
}

/** The id of the process whose window has the keyboard. Available only on an X display. */
export function focusedProcess(): Promise<number | undefined> {
  return askDisplay(async (socket) => processOf(socket, (await focusedWindow(socket)).id));
}

/**
 * Gives the next window of a process a title, and removes its icon. Until its document has loaded,
 * a browser's window is named by an address and bears the browser's icon. Works on X displays only.
 */
export async function nameNextWindow(pid: number, title: string): Promise<void> {
  await askDisplay(async (socket, root) => {
    // The wait for the window doesn't keep the app alive.
    socket.unref();
    reportChildren(socket, root);
    for (;;) {
      const event = await readBytes(socket, 32);
      const window = event.readUInt32LE(8);
      if (SHOWN_EVENTS.includes(event[0]!) && (await nameWindow(window, pid, title))) return;
    }
  }, OPENING_TIME_MS);
}

/** Names a window if it belongs to the process, and returns whether it does. */
function nameWindow(window: number, pid: number, title: string): Promise<boolean | undefined> {
  return askDisplay(async (socket) => {
    if ((await processOf(socket, window)) !== pid) return false;
    await writeText(socket, window, "_NET_WM_NAME", title);
    await deleteProperty(socket, window, "_NET_WM_ICON");
    return true;
  });
}

/**
 * Remembers which window has the keyboard, and returns a function that gives it back. Works on X
 * displays only, and does nothing elsewhere.
 */
export async function rememberFocusedWindow(): Promise<() => Promise<void>> {
  const holder = await askDisplay((socket) => focusedWindow(socket));
  return async () => {
    if (holder) await askDisplay((socket) => focusWindow(socket, holder));
  };
}

/** Queries the X display. Returns undefined when there is none, or the query fails or takes too long. */
async function askDisplay<Answer>(
  ask: (socket: Socket, root: number) => Promise<Answer>,
  patienceMs = ANSWER_TIME_MS,
): Promise<Answer | undefined> {
  const { env, platform } = process;
  const display = /^(?:unix)?:(\d+)/.exec(env.DISPLAY ?? "")?.[1];
  if (platform !== "linux" || env.WAYLAND_DISPLAY || !display) return undefined;
  const socket = connect(`/tmp/.X11-unix/X${display}`);
  socket.setTimeout(patienceMs, () => socket.destroy());
  socket.on("error", () => {});
  try {
    return await ask(socket, await openDisplay(socket, cookieOf(display, env)));
  } catch {
    return undefined;
  } finally {
    socket.destroy();
  }
}

/** Performs the connection setup, and returns the id of the root window. */
async function openDisplay(socket: Socket, cookie: Buffer): Promise<number> {
  const name = cookie.length > 0 ? Buffer.from(COOKIE) : Buffer.alloc(0);
  const request = Buffer.alloc(12);
  request.write("l");
  request.writeUInt16LE(11, 2);
  request.writeUInt16LE(name.length, 6);
  request.writeUInt16LE(cookie.length, 8);
  socket.write(Buffer.concat([request, padded(name), padded(cookie)]));
  const head = await readBytes(socket, 8);
  if (head[0] !== 1) throw new Error("The display refuses this process.");
  const setup = await readBytes(socket, 4 * head.readUInt16LE(6));
  const vendorLength = setup.readUInt16LE(16);
  const formatCount = setup[21]!;
  return setup.readUInt32LE(32 + 4 * Math.ceil(vendorLength / 4) + 8 * formatCount);
}

interface RequestDetails {
  /** The byte after the request's number, whose meaning depends on the request. */
  detail?: number;
  /** Follows the values. */
  text?: Buffer;
}

/** Sends a request with its 32-bit values. */
function send(
  socket: Socket,
  request: keyof typeof REQUESTS,
  values: readonly number[],
  { detail = 0, text = Buffer.alloc(0) }: RequestDetails = {},
): void {
  const head = Buffer.alloc(4 + 4 * values.length);
  head[0] = REQUESTS[request];
  head[1] = detail;
  head.writeUInt16LE(1 + values.length + Math.ceil(text.length / 4), 2);
  for (const [index, value] of values.entries()) head.writeUInt32LE(value, 4 + 4 * index);
  socket.write(Buffer.concat([head, padded(text)]));
}

/** The atom of a name, or 0 when it doesn't exist yet. */
async function internAtom(socket: Socket, name: string): Promise<number> {
  send(socket, "internAtom", [name.length], { detail: 1, text: Buffer.from(name) });
  return (await readBytes(socket, 32)).readUInt32LE(8);
}

/** The value of a property that holds one 32-bit number; undefined when the window lacks it. */
async function readProperty(
  socket: Socket,
  window: number,
  name: string,
  type: number,
): Promise<number | undefined> {
  const atom = await internAtom(socket, name);
  if (atom === 0) return undefined;
  send(socket, "getProperty", [window, atom, type, 0, 1]);
  const reply = await readBytes(socket, 32);
  const hasValue = reply[0] === 1 && reply.readUInt32LE(4) === 1;
  return hasValue ? (await readBytes(socket, 4)).readUInt32LE() : undefined;
}

function processOf(socket: Socket, window: number): Promise<number | undefined> {
  return readProperty(socket, window, PROCESS_PROPERTY, CARDINAL_TYPE);
}

async function writeText(
  socket: Socket,
  window: number,
  name: string,
  text: string,
): Promise<void> {
  const [atom, type] = [await internAtom(socket, name), await internAtom(socket, "UTF8_STRING")];
  const value = Buffer.from(text);
  const bitsPerUnit = 8;
  send(socket, "changeProperty", [window, atom, type, bitsPerUnit, value.length], { text: value });
  await untilHandled(socket);
}

async function deleteProperty(socket: Socket, window: number, name: string): Promise<void> {
  const atom = await internAtom(socket, name);
  send(socket, "deleteProperty", [window, atom]);
  await untilHandled(socket);
}

/** Asks for an event whenever a child of the window comes, goes or changes. */
function reportChildren(socket: Socket, window: number): void {
  send(socket, "changeAttributes", [window, EVENT_MASK, CHILDREN_EVENTS]);
}

/** Requests are handled in order, so any reply confirms those before it. */
async function untilHandled(socket: Socket): Promise<void> {
  await focusedWindow(socket);
}

interface FocusedWindow {
  id: number;
  /** The protocol's revert-to value: where the focus goes when this window is unmapped. */
  revertTo: number;
}

async function focusedWindow(socket: Socket): Promise<FocusedWindow> {
  send(socket, "getFocus", []);
  const answer = await readBytes(socket, 32);
  return { id: answer.readUInt32LE(8), revertTo: answer[1]! };
}

async function focusWindow(socket: Socket, { id, revertTo }: FocusedWindow): Promise<void> {
  const currentTime = 0;
  send(socket, "setFocus", [id, currentTime], { detail: revertTo });
  await untilHandled(socket);
}

function padded(bytes: Buffer): Buffer {
  return Buffer.concat([bytes, Buffer.alloc(-bytes.length & 3)]);
}

/** The user's authorisation cookie for a display; empty when there is none. */
function cookieOf(display: string, env: NodeJS.ProcessEnv): Buffer {
  let file: Buffer;
  try {
    file = readFileSync(env.XAUTHORITY ?? join(homedir(), ".Xauthority"));
  } catch {
    return Buffer.alloc(0);
  }
  let offset = 0;
  const field = () => {
    const start = offset + 2;
    offset = start + file.readUInt16BE(offset);
    return file.subarray(start, offset);
  };
  while (offset < file.length) {
    offset += 2;
    const [, number, name, data] = [field(), field(), field(), field()];
    if (String(name) === COOKIE && ["", display].includes(String(number))) return data!;
  }
  return Buffer.alloc(0);
}
