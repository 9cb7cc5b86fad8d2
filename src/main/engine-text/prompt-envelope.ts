/** How much of a prompt each layer may take, in UTF-8 bytes. The user's own words are never cut. */
export const DEFAULT_LAYER_BYTE_LIMITS: Readonly<Record<string, number>> = {
  platform_context: 32 * 1024,
  extracted_attachments: 512 * 1024,
  execution_constraints: 64 * 1024,
  user_original_request: Number.POSITIVE_INFINITY,
};

export const TRUNCATION_MARKER = "[tovix layer truncated to preserve prompt budget]";

const CUT = `\n\n${TRUNCATION_MARKER}\n\n`;

const HEAD_SHARE = 0.7;

export interface BoundLayer {
  readonly text: string;
  readonly truncated: boolean;
  readonly originalBytes: number;
  readonly bytes: number;
  /** Infinite for a layer without a limit. */
  readonly maxBytes: number;
}

export interface PromptEnvelopeDiagnostics {
  readonly schemaVersion: 1;
  readonly totalBytes: number;
  readonly layers: readonly ({ readonly title: string } & Omit<BoundLayer, "text">)[];
}

export function utf8Bytes(text: string): number {
  return Buffer.byteLength(text);
}

/** Cuts a layer that is too large in its middle: the intro stands at its start, the latest addition at its end. */
export function boundPromptLayer(
  title: string,
  text: string,
  limits: Readonly<Record<string, number>> = DEFAULT_LAYER_BYTE_LIMITS,
): BoundLayer {
  const maxBytes = limits[title] ?? Number.POSITIVE_INFINITY;
  const originalBytes = utf8Bytes(text);
  if (!Number.isFinite(maxBytes) || maxBytes <= 0 || originalBytes <= maxBytes) {
    return { text, truncated: false, originalBytes, bytes: originalBytes, maxBytes };
  }
  const available = Math.max(0, maxBytes - utf8Bytes(CUT));
  const headBudget = Math.floor(available * HEAD_SHARE);
  const encoded = Buffer.from(text);
  const headEnd = characterStart(encoded, headBudget, -1);
  const tailStart = characterStart(encoded, originalBytes - (available - headBudget), 1);
  const bounded = `${encoded.toString("utf8", 0, headEnd)}${CUT}${encoded.toString("utf8", tailStart)}`;
  return { text: bounded, truncated: true, originalBytes, bytes: utf8Bytes(bounded), maxBytes };
}

/** The nearest offset in one direction at which a character begins. */
function characterStart(encoded: Buffer, offset: number, step: 1 | -1): number {
  let start = offset;
  while (((encoded[start] ?? 0) & 0xc0) === 0x80) start += step;
  return start;
}

export function promptEnvelopeDiagnostics(
  layers: Readonly<Record<string, string>>,
  limits: Readonly<Record<string, number>> = DEFAULT_LAYER_BYTE_LIMITS,
): PromptEnvelopeDiagnostics {
  const measured = Object.entries(layers).map(([title, text]) => {
    const { text: _, ...sizes } = boundPromptLayer(title, text, limits);
    return { title, ...sizes };
  });
  const totalBytes = measured.reduce((total, layer) => total + layer.bytes, 0);
  return { schemaVersion: 1, totalBytes, layers: measured };
}
