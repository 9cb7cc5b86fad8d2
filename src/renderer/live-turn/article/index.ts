import "./styles/article.css";
import "./texts/index.ts";

export { normalizeTurnArticleLayout } from "./layout.ts";
export { createTurnArticles, type TurnArticles } from "./turn-articles.ts";
