import { WebSocket } from "ws";
import { errorMessage, getLogger } from "../../base/index.ts";
import { proxyAwareSocket } from "../../service/index.ts";
import { type Frame, handleRelayCommandFrame, type PairedDevices, type PhoneOperations } from "./frames.ts";

const RECONNECT_DELAY_MS = 3_000;
const HANDSHAKE_MS = 15_000;
const PING_EVERY_MS = 30_000;
const PONG_WITHIN_MS = 10_000;

export interface BridgeOptions extends PairedDevices {
  readonly relayUrl: string;
  readonly grantId: string;
  /**
   * Asked before each connection, since tokens expire. `renewed` after the relay has refused one, which the service may
   * void before its end. Null when there is none right now.
   */
  getToken(options: { renewed: boolean }): Promise<string | null>;
}

export interface Bridge {
  /** For good: no frame is read from then on. */
  stop(): void;
  /** A frame that finds no open socket is lost. */
  project(frame: Frame): void;
  isConnected(): boolean;
}

const log = getLogger("mobile-pairing");

/** The desktop's end of the relay for one grant. Connects at once, and again until it is stopped. */
export function createMobileAgentBridge(options: BridgeOptions, operations: PhoneOperations): Bridge {
  let socket: WebSocket | undefined;
  let reconnection: NodeJS.Timeout | undefined;
  let isStopped = false;
  /** A relay that refuses the renewed token too has another reason. */
  let renewal: "possible" | "due" | "tried" = "possible";

  const isConnected = () => socket?.readyState === WebSocket.OPEN;

  function project(frame: Frame | null): void {
    if (frame && isConnected()) socket?.send(JSON.stringify(frame));
  }

  function reconnectLater(): void {
    if (!isStopped) reconnection = setTimeout(connect, RECONNECT_DELAY_MS).unref();
  }

  function connect(): void {
    open().catch((error: unknown) => {
      // The message may quote the address, which holds the token.
      log.warn("mobile bridge error, will reconnect: %s", error instanceof Error ? error.name : "unknown");
      reconnectLater();
    });
  }

  function answer(frame: string): void {
    handleRelayCommandFrame(frame, operations, options)
      .then(project)
      .catch((error: unknown) => log.warn("a phone's frame has no answer: %s", errorMessage(error)));
  }

  async function open(): Promise<void> {
    const renewed = renewal === "due";
    const token = await options.getToken({ renewed });
    if (renewed && token) renewal = "tried";
    if (isStopped || !token) return reconnectLater();
    const { relayUrl, grantId, desktopDeviceId: deviceId } = options;
    const query = new URLSearchParams({ role: "desktop", grantId, deviceId, token });
    const opened = await proxyAwareSocket(`${relayUrl}?${query}`, { handshakeMs: HANDSHAKE_MS });
    if (isStopped) return opened.terminate();
    socket = opened;
    opened.on("unexpected-response", (_request, { statusCode = 0 }) => {
      if (statusCode >= 400 && statusCode < 500 && renewal === "possible") renewal = "due";
      opened.terminate();
    });
    opened.on("open", () => {
      renewal = "possible";
      log.info("mobile bridge connected: grant=%s", grantId);
      endWhenSilent(opened);
      // The phone cannot know that it has missed the end of a turn.
      answer('{"type":"session.request"}');
    });
    opened.on("message", (data, isBinary) => {
      if (!isBinary && !isStopped) answer(String(data));
    });
    opened.on("close", reconnectLater);
  }

  connect();
  return {
    isConnected,
    project,
    stop() {
      isStopped = true;
      clearTimeout(reconnection);
      socket?.terminate();
    },
  };
}

/** After the computer has slept, a dead socket still counts as open. */
function endWhenSilent(socket: WebSocket): void {
  let deadline: NodeJS.Timeout | undefined;
  const pings = setInterval(() => {
    socket.ping();
    deadline = setTimeout(() => socket.terminate(), PONG_WITHIN_MS).unref();
  }, PING_EVERY_MS).unref();
  socket.on("pong", () => clearTimeout(deadline));
  socket.on("close", () => {
    clearInterval(pings);
    clearTimeout(deadline);
  });
}
