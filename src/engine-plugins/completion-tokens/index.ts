import type { Plugin } from "@opencode-ai/plugin";

/**
 * Newer models refuse a request that carries `max_tokens`, which the engine's adapter always sends. Where a model's
 * options name the other field, that one goes alone.
 */
export const CompletionTokensPlugin: Plugin = async () => ({
  async "chat.params"(_call, parameters) {
    if (parameters.options.max_completion_tokens !== undefined) parameters.maxOutputTokens = undefined;
  },
});
