import { openToolGate, type ToolGate } from "./tool-gate.ts";
import { startWarmUpModel } from "./warm-up-model.ts";

type Environment = Readonly<Record<string, string>>;

/** The servers of the host that one engine process calls. They live as long as it does. */
export interface HostServers {
  readonly toolGate: ToolGate;
  /** The engine's environment with the addresses and secrets of these servers. */
  announceIn(env: Environment): Environment;
  close(): Promise<unknown>;
}

export async function startHostServers(...gate: Parameters<typeof openToolGate>): Promise<HostServers> {
  const toolGate = await openToolGate(...gate);
  const warmUpModel = await startWarmUpModel().catch(async (error: unknown) => {
    await toolGate.close();
    throw error;
  });
  return {
    toolGate,
    announceIn: (env) => ({ ...env, ...loopbackPastProxy(env), ...toolGate.env, ...warmUpModel.env }),
    close: () => Promise.all([toolGate.close(), warmUpModel.close()]),
  };
}

/** The engine would hand calls for this computer to the user's proxy too, with their secrets. */
function loopbackPastProxy(env: Environment): Environment {
  const hasProxy = Object.keys(env).some((name) => /^(?:https?|all)_proxy$/i.test(name));
  const exempt = env.no_proxy || env.NO_PROXY;
  if (!hasProxy || exempt === "*") return {};
  const hosts = [exempt, "127.0.0.1"].filter(Boolean).join(",");
  return { NO_PROXY: hosts, no_proxy: hosts };
}
