/**
 * Gives TypeScript callers the types of the functions that `package.mjs` exports.
 */
export function layOutPackage(parent: string, version: string): string;

export function packPackage(
  parent: string,
  version: string,
  compressionLevel: number,
): Promise<{ version: string; platformKey: string; file: string; size: number; sha256: string }>;
