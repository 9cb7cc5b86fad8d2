import { getLogger } from "../../base/index.ts";
import { refreshRemoteConfig, registerDevice } from "../../pending/service.ts";
import type { Application } from "../application.ts";

export function wireService({ lifeCycle }: Application): void {
  lifeCycle.when("windowOpen", "device", () => void introduceDevice());
}

async function introduceDevice(): Promise<void> {
  const steps = [
    ["device-register", registerDevice],
    ["remote-config", refreshRemoteConfig],
  ] as const;
  for (const [area, run] of steps) {
    const answer = await run();
    if (!answer.ok && answer.error !== "NO_SERVICE_URL") {
      getLogger(area).warn(answer.error, answer.detail ?? "");
    }
  }
}
