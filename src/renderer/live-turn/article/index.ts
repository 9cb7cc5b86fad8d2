import "./styles/article.css";
import "./texts/index.ts";

export { createTurnArticles, type TurnArticles } from "./turn-articles.ts";
