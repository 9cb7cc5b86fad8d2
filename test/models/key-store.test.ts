/*
 * Checks on Linux how secrets fare with three kinds of password store: a real one that gets locked
 * and unlocked, none at all, and a bus that accepts a connection but says nothing. Each test
 * points `DBUS_SESSION_BUS_ADDRESS` at its kind before it calls `start`.
 */
import { once } from "node:events";
import { createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { KeyStoreUnavailableError, Secrets } from "../../src/main/secrets/index.ts";
import { systemKeyStoreEntry } from "../../src/shell/services/key-store-entry.ts";
import { createSecrets } from "../../src/shell/services/secrets.ts";
import { lacksKeyStore, startKeyStore } from "../bench/key-store.ts";

/** Each call is another start of the application. */
const start = () => new Secrets(createSecrets("key-store-test"));

afterEach(() => {
  // Faked timers and a stubbed bus address would otherwise carry over into the next test.
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

describe.runIf(process.platform === "linux")("the system's password store", () => {
  test.skipIf(lacksKeyStore())("a locked one loses nothing (needs gnome-keyring and dbus)", async () => {
    const store = await startKeyStore();
    onTestFinished(store.stop);
    vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", store.env.DBUS_SESSION_BUS_ADDRESS);
    const record = await start().protectSecret("  密钥 sk-123  ");
    expect(await start().unprotectSecret(record)).toBe("密钥 sk-123");

    await store.lock();
    const secrets = start();
    // Reading from a locked store gives an empty string, while writing rejects, so that no caller
    // believes a key was kept.
    expect(await secrets.unprotectSecret(record)).toBe("");
    await expect(secrets.protectSecret("another")).rejects.toThrow(KeyStoreUnavailableError);
    // It must not be taken for one without a key: a new key would make every stored secret worthless.
    await expect(systemKeyStoreEntry("key-store-test").getPassword()).rejects.toThrow();

    await store.unlock();
    // The same object failed a moment ago, so a failure must not be remembered once the store is
    // open.
    expect(await secrets.unprotectSecret(record)).toBe("密钥 sk-123");
  });

  test("without one nothing is protected, and records of earlier releases still open", async () => {
    vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", "disabled:");
    const secrets = start();
    // Such a record is plain base64, which is why it opens without a store.
    const earlier = (text: string) => ({ encrypted: false, data: Buffer.from(text).toString("base64") });
    await expect(secrets.protectJson({ a: 1 })).rejects.toThrow("Protected storage is unavailable");
    expect(await secrets.protectSecret("  ")).toBeNull();
    expect(await secrets.unprotectJson(earlier('{"a":1}'))).toEqual({ a: 1 });
    expect(await secrets.unprotectJson(earlier("[1]"))).toBeNull();
  });

  test("a silent one holds up neither the main loop nor later callers", async () => {
    const socket = path.join(tmpdir(), `silent-bus-${process.pid}`);
    const bus = createServer().listen(socket);
    onTestFinished(() => void bus.close());
    vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", `unix:path=${socket}`);
    // Only these two are faked; the socket goes on in real time.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const secrets = start();
    // The expectation is attached before time moves, so the rejection finds a handler.
    const refused = expect(secrets.protectSecret("key")).rejects.toThrow("does not answer");
    // This loop accepts the connection, so it is not the one that waits.
    const [connection] = (await once(bus, "connection")) as [Socket];
    onTestFinished(() => void connection.destroy());
    await vi.advanceTimersByTimeAsync(10_000);
    await refused;
    // No time is advanced here. A second wait on a faked timer would never end, so this refusal
    // must come at once.
    await expect(secrets.protectSecret("key")).rejects.toThrow("does not answer");
  });
});
