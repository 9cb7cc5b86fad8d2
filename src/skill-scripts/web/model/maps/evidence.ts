/* What the maps are made from. The agent may write these documents by hand, so any member of them may be missing. */
import type { ApiContract } from "../../../../shared/web-systems/index.ts";
import type { ContractsDocument } from "../contracts-document.ts";
import type { ScanDocument } from "../scan.ts";
import type { ScanPageRecord } from "../scan-page.ts";
import type { FrontendSourceMap } from "../source-map.ts";
import type { WebSystemSpec } from "../spec.ts";

/** The record with every member optional, at every depth. Schemas and shapes stay as they are. */
export type Sparse<Value> = Value extends readonly (infer Item)[]
  ? readonly Sparse<Item>[]
  : Value extends object
    ? {
        readonly [Name in keyof Value]?: Name extends `${string}${"Schema" | "Shape"}`
          ? Value[Name]
          : Sparse<Value[Name]>;
      }
    : Value;

/** With these members present, and all below them sparse. */
type Filled<Document, Names extends keyof Document> = {
  readonly [Name in Names]-?: Sparse<NonNullable<Document[Name]>>;
};

/** Of a contracts document or of a scan. */
export type LearnedContract = Sparse<
  ApiContract & {
    readonly submitButtons: readonly string[];
    readonly knownStaticEndpoint: boolean;
    readonly needsSubmitProbe: boolean;
    readonly probePolicy: Readonly<Record<string, boolean>>;
    readonly queryFieldCount: number;
  }
>;

export type LearnedPage = Sparse<ScanPageRecord>;

export interface LearnedScan
  extends Filled<
    ScanDocument,
    | "testEnvironment"
    | "allowMutatingLearning"
    | "learningMode"
    | "mode"
    | "coverage"
    | "maxPages"
    | "siteMap"
    | "actionCandidates"
    | "businessObjects"
    | "apiContracts"
    | "warnings"
  > {
  readonly coverageClosure: Sparse<ScanDocument["coverageClosure"]> | null;
  /** Only those that could be read. */
  readonly pages: readonly LearnedPage[];
}

export interface LearnedContracts extends Pick<ContractsDocument, "sources" | "dataSchemas"> {
  readonly contracts: readonly LearnedContract[];
}

export type LearnedSourceMap = Filled<
  FrontendSourceMap,
  "assets" | "routeHints" | "apiHints" | "warnings" | "coverage"
>;

export interface Evidence {
  readonly spec: WebSystemSpec;
  readonly scan: LearnedScan | null;
  readonly discovered: LearnedContracts | null;
  readonly sourceMap: LearnedSourceMap | null;
  /** The time of building, in ISO 8601. */
  readonly at: string;
}
