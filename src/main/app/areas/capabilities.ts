import { type CapabilityServices, createCapabilities } from "../../capabilities/index.ts";
import { PACK_SPECS, runtimePackIdsForSkills } from "../../runtime-packs/index.ts";
import { findInstalledGuide, loadBundledRegistry } from "../../skills/index.ts";
import type { Application } from "../application.ts";

export type CapabilitiesArea = { readonly capabilities: CapabilityServices };

export function wireCapabilities({ lifeCycle }: Application): CapabilitiesArea {
  const capabilities = createCapabilities({
    loadBundledRegistry,
    findInstalledGuide,
    packCatalogue: { PACK_SPECS, runtimePackIdsForSkills },
  });
  // Else the first message would wait while the registry is read and the rules are compiled.
  lifeCycle.when(
    "working",
    "capabilities",
    () => void capabilities.planCapabilityReadiness({ text: "hello" }),
  );
  return { capabilities };
}
