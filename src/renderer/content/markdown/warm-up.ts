import { markupOf } from "./markup.ts";
import { sanitizeMarkdownHtml } from "./sanitize.ts";
import { AnswerLexer } from "./syntax/lexer.ts";

const SAMPLE = `# Title

Words, **strong** and *soft*, with \`code\`, a [link](https://example.org), <b>markup</b> and $x$.

- one
- two

> said

| a | b |
| - | - |
| 1 | 2 |

\`\`\`ts
const a = 1;
\`\`\`
`;

/**
 * The first text that is rendered pays for all that the parser prepares once. That is done while the page has nothing
 * else to do, twice: what was needed a second time is made fast.
 */
export function warmUpMarkdown(): void {
  const render = () => {
    const lexer = new AnswerLexer(SAMPLE);
    const tools = { basePath: "", folder: "", askedAt: 0, isComplete: false, math: () => null };
    sanitizeMarkdownHtml(markupOf(lexer.readBlocks(SAMPLE), lexer, tools));
  };
  requestIdleCallback(() => {
    render();
    requestIdleCallback(render);
  });
}
