import type { Service } from "../../service/index.ts";
import type { PackNeighbours } from "../packs/neighbours.ts";

export interface AppNeighbours extends PackNeighbours {
  readonly service: Pick<Service, "workspaceAppCatalog" | "workspaceAppDownload" | "proxyAwareFetch">;
  /** Tells the service in use from any other. */
  serviceAddress(): string;
  /** Above 0 when the first is newer. */
  compareSemver(left: string, right: string): number;
}
