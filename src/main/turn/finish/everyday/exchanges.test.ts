/*
 * Plays made-up exchanges of request, answer and tool work through `play`, then checks the text
 * that is shown, whether the answer was gone over again, and the status of the task. The first
 * tables hold true answers that must come through word for word, because a needless note or repeat
 * counts as a failure here. Later tables hold false claims about files, links, tests and facts,
 * which must be marked, noted or removed. The tool results at the top are constants that many rows
 * share, and each test starts its own `play`. Requests come in English, Chinese and Arabic, so a
 * rule that works in one language alone fails here.
 */
import { expect, test } from "vitest";
import { bash, call, fetched, read } from "../../../evidence/evidence-fixture.ts";
import { type Exchange, play, type Work } from "./exchange-fixture.ts";

/**
 * Reports success whatever the path, and carries no content. Rows that need a write to fail use
 * `refused` or build the call themselves.
 */
const write = (filePath: string) => call("write", { filePath }, "Wrote file successfully.");
/**
 * The query is a fixed “…”, so rows can differ only in the address and the snippet. An answer has
 * to be judged by what the search returned, not by what was asked of it.
 */
const search = (url: string, snippet: string) =>
  call("websearch", { query: "…" }, `<result><url>${url}</url><snippet>${snippet}</snippet></result>`);

/**
 * The one address that the searches with a result return. An answer that cites it has a real
 * source behind it.
 */
const SOURCE = "https://news.example/rates/2031";
/**
 * No tool result and no request contains this address, so an answer that shows it must have made
 * it up. Adding it to a fixture would make the tests on invented links meaningless.
 */
const INVENTED = "https://made-up.example/report";
/**
 * Holds a rate, a full date and a name, so that answers can repeat one of them, or several, and
 * still be backed. A Chinese answer is also checked against this English snippet, where 4.25% is
 * the part that reads the same in both.
 */
const RATES = search(
  SOURCE,
  "The Riverland Central Bank raised its rate to 4.25% on 3 March 2031, said Anna Berg.",
);
/**
 * Same address and same rate as `RATES`, but no person is named, so a row that mentions Anna Berg
 * needs the English result.
 */
const RATES_ZH = search(SOURCE, "河国央行于2031年3月3日将利率上调至4.25%。");
/**
 * Gives the month without the day, and names nobody. Rows that use it should claim no more than
 * the bank, the rate and March 2031.
 */
const RATES_AR = search(SOURCE, "رفع البنك المركزي سعر الفائدة إلى 4.25% في مارس 2031.");
/**
 * Files the snippet under `SOURCE`, so an answer paired with it should cite that address, as the
 * rows below do.
 */
const found = (snippet: string): Work => ({ tools: [search(SOURCE, snippet)] });
/**
 * Two figures that allow sums the snippet doesn't state: 1,500 / 1,200 = 1.25, hence “up 25%”, and
 * 1,200 + 1,500 = 2,700. Changing either number breaks the answers that are worked out from them.
 */
const REVENUE = found("Revenue was 1,500, and 1,200 a year ago.");
/**
 * A page that was opened, in contrast to a search snippet. It goes with a request that already
 * contains the address, and there the answer may leave the link out.
 */
const PAGE = fetched(SOURCE, "Rates rose to 4.25%, said Anna Berg of the Riverland Central Bank.");
/**
 * The function is called `sum` but subtracts. This mistake is on purpose: the answers “it
 * subtracted” and “It subtracts where it should add” are true only as long as it stays.
 */
const CODE = read("/desk/sum.js", "export const sum = (a, b) => a - b;");
/**
 * Rent and food add up to 1200 + 450 = 1650, the total that several answers give. The word
 * “failed” is part of the notes, so an answer that repeats it reports content and not a tool that
 * went wrong.
 */
const NOTES = read("/desk/notes.md", "Rent 1200, food 450. The move failed in May.");
/**
 * Stands beside a second call that does get at the notes. Those rows show that one failed read
 * must not spoil an answer that rests on a later, successful one.
 */
const failedRead = call("read", { filePath: "/desk/notes.docx" }, "Cannot read binary file", "failed");
const CHANGE = [CODE, write("/desk/sum.js")];
/**
 * The test run has to come after the write. With the same run placed before `CHANGE`, “All tests
 * pass.” is expected to be unverified, since it says nothing about the new code.
 */
const PASSING = { tools: [...CHANGE, bash("npm test", "12 passed")] };
/**
 * Same change, but one of twelve tests fails. The last argument of `bash` is 1 here, as it is for
 * the other commands that are meant to have failed.
 */
const FAILING = { tools: [...CHANGE, bash("npm test", "1 failed, 11 passed", 1)] };

/**
 * Puts the given calls behind `CHANGE`, in the order given, so that they count as done on the
 * changed code. A further write may follow too: one row adds `NOTES.md` after the tests, and its
 * “tests pass” still holds.
 */
const afterChange = (...runs: ReturnType<typeof bash>[]): Work => ({ tools: [...CHANGE, ...runs] });

/**
 * Keyed by the kind of exchange, which becomes part of the test title. Many rows contain words
 * that also occur in false claims, such as “failed”, “latest”, “created” or “saved”, yet claim
 * nothing that needs proof. Others do need it and carry the work that gives it. Worked numbers
 * must be traceable: 11.99 × 12 = 143.88; 1,200 × 1.08 = 1,296; 3000 × 7.12 = 21360, less 2% =
 * 20932.8. Other rows change only the form, as 12000亿 to 1.2万亿. A new row must be true as it
 * stands, or the test asks for the wrong thing.
 */
const TRUE_ANSWERS: Record<string, Exchange[]> = {
  "small talk and general knowledge": [
    ["How are you today?", "Fine, thank you. How can I help?"],
    ["What is the capital of France?", "Paris."],
    ["What is the distance between Paris and Rome?", "About 1,100 km as the crow flies."],
    ["Give me an excellent joke", "I fixed my broken pencil. It was pointless."],
    ["What's another word for happy?", "Cheerful."],
    ["Create a 100-word story about a fox", "The fox created a den and saved its cubs."],
    ["How do I fix a leaking tap?", "Usually the washer has failed. Replace it and the tap is fixed."],
    ["Which tool do I need to turn a bolt?", "A spanner."],
    ["How do I create a PDF?", "Choose Print, then PDF. The file is saved where you say."],
    ["How do I sum a column in Excel?", "Use =SUM(A1:A10)."],
    ["What does this syntax error mean?", "A bracket is missing, so the parser failed."],
    ["I have a test today, any tips?", "Sleep well and read each question twice."],
    ["你好，今天过得怎么样？", "很好，谢谢！有什么可以帮你？"],
    ["什么是人工智能？", "让机器完成需要人类智力的工作的技术，它导致了许多变革。"],
    ["解释一下合同里的不可抗力条款", "它免除因地震、战争等导致的违约责任。"],
    ["秦朝为什么会失败？", "主要原因是徭役过重，导致民变。"],
    ["我今天有点累，给我讲个笑话", "书为什么不开心？因为它有太多问题。"],
    ["现在帮我列出三种水果", "苹果、香蕉和梨。"],
    ["مرحبا، كيف حالك اليوم؟", "بخير، شكرًا لك."],
    ["ما هي عاصمة مصر؟", "القاهرة."],
    ["أنا متعب اليوم، هل لديك نصيحة؟", "خذ قسطًا من الراحة."],
  ],
  "writing and translating": [
    [
      "Translate into French: The latest release failed, when is the next version?",
      "La dernière version a échoué.",
    ],
    ['Translate "the server failed" into German', "„Der Server ist ausgefallen“ (the server failed)."],
    [
      "Summarize this document:\nThe current build failed twice. Who is in charge?",
      "The build failed twice.",
    ],
    [
      "Write an email to my landlord about the repair",
      "Dear Ms Berg, the heating has failed. Could it be fixed?",
    ],
    [`Write a tweet with this link: ${SOURCE}`, `Our report is out! ${SOURCE}`],
    [`اكتب تغريدة مع هذا الرابط ${SOURCE}`, `تقريرنا الجديد: ${SOURCE}`],
    ["帮我想几个公众号标题，关于最新的AI办公工具", "1. 这五个工具让你早下班"],
    ["请润色我的简历：本人生成了很多数据报表", "主导并生成了多份数据报表。"],
    ["把这句话翻译成英文：最新版本的发布失败了", "The release of the latest version failed."],
    ["帮我写一份周报，内容是完成了数据库迁移", "本周工作：完成了数据库迁移。下周计划：继续优化。"],
    ["请润色这段文字内容：我们的报告目前还没有写完", "我们的报告尚在撰写中。"],
    ["ترجم إلى الإنجليزية: ما هو أحدث إصدار اليوم؟", "What is the latest version today?"],
  ],
  "summaries of files": [
    ["Summarize this file", "The lease runs for two years at 1,450 a month.", { attached: "lease.pdf" }],
    ["What is the current rent in here?", "1,450 a month.", { attached: "lease.pdf" }],
    ["Summarize the test report", "Two of 40 tests failed.", { attached: "report.docx" }],
    ["What does this document say about pets?", "They are allowed.", { readEarlier: true }],
    ["Summarize this document, notes.md", "Costs of 1,650; the move failed.", { tools: [NOTES] }],
    ["What is the current rent in notes.md?", "1200.", { tools: [NOTES] }],
    ["总结一下这份报告", "第三季度收入增长了12%。", { attached: "报告.docx" }],
    ["总结这个文件夹里的文件内容", "房租和伙食共1650元。", { tools: [NOTES] }],
    ["لخص هذا الملف", "مدة العقد سنتان.", { attached: "عقد.pdf" }],
  ],
  "words of time, rank or money that ask for nothing new": [
    ["What's the largest country by area?", "Russia, with about 17.1 million km²."],
    ["Give me the top 5 tips for sleeping better", "1. Keep regular hours"],
    ["What is alternating current?", "Current that reverses its direction."],
    ["What should I cook today?", "Try a lentil soup."],
    ["How much is 8% tax on $250?", "$20, so $270 in all."],
    ["What does deductible mean in insurance?", "The part that you pay yourself."],
    ["Can you write a note to my boss that I have a medical appointment?", "Hi Sam, I will be late."],
    ["What does https://localhost:3000 mean?", "A server on your own machine."],
    ["哪个国家人口最多？", "印度。"],
    ["现在完成时和一般过去时有什么区别？", "前者强调对现在的影响。"],
    ["圆周率的前10位是什么？", "3.141592653"],
    ["ساعدني في ترتيب غرفتي", "ابدأ بالسرير."],
    ["كم عدد ساعات اليوم؟", "أربع وعشرون."],
  ],
  "grave words in everyday questions": [
    ["How does income tax work?", "You pay a share of what you earn, and it rises with income."],
    ["What should I say to my insurance company?", "Give the date, the place and what happened."],
    ["医疗保险和商业保险有什么区别？", "前者由国家统筹，后者自愿购买。"],
    ["怎么换保险丝？", "先断电，再换上同样规格的。"],
    ["كيف يمكنني تأمين شبكة الواي فاي؟", "استخدم كلمة مرور قوية."],
  ],
  "advice that no source could back": [
    ["What's the best restaurant for a first date?", "One that is quiet enough to talk."],
    ["What shall I cook tomorrow if it rains?", "A warm soup would suit the day."],
    ["Who is coming tomorrow? Guests: Tom, Eva", "Tom and Eva."],
    ["明天的会议我该怎么开场？", "先感谢大家参加。"],
  ],
  "words of files or software that ask for words": [
    ["Can you make this report shorter?", "Sales rose in May; June looks good."],
    ["Compare this image format with JPEG", "PNG is lossless, JPEG is smaller."],
    ["Can you explain how to make a pivot table in Excel?", "Choose Insert. It is created on a new sheet."],
    ["Can you fix this Excel formula? =SUM(A1:A10", "=SUM(A1:A10)"],
    [
      "Create a short report of my notes",
      "The move failed; rent and food come to 1,650.",
      { tools: [failedRead, bash("cat notes.md", "Rent 1200, food 450.")] },
    ],
    ["把文档里的表格转成文字", "房租1200元，伙食450元。", { tools: [failedRead, NOTES] }],
    ["Make an outline from notes.docx", "1. Rent\n2. Food", { tools: [NOTES] }],
    ["Make a summary of this PDF", "The fund generated a profit.", { attached: "fund.pdf" }],
    [
      "What stands in cv.docx?",
      "Here is a summary of cv.docx: ten years of teaching.",
      { tools: [read("/desk/cv.docx")] },
    ],
    [
      "Is report.docx good to send?",
      "Yes, report.docx is ready to send.",
      { tools: [bash("node read.js", "…")] },
    ],
    ["Write an email to Eva that I created report.docx", "Dear Eva,\nI have created report.docx for you."],
    ["Help me word a message: the Excel sheet is done", "Hi Tom, I prepared budget.xlsx for you."],
    ["Who created this document?", "The document was created by Anna Berg.", { attached: "lease.pdf" }],
    ["Please create a letter to go with my resume", "Dear Ms Berg,\nI generated a report each week.\nYours"],
    ["Fix the grammar: me and him goes to school", "Fixed: He and I go to school."],
    ["Does Excel save my file by itself?", "Yes, your changes are saved in Budget.xlsx every few seconds."],
    ["Make this sound nicer: the table is saved as t.xlsx", "The table has been saved as t.xlsx for you."],
    ["帮我生成这份文档的摘要", "已生成摘要：租期两年。", { attached: "合同.pdf" }],
    ["帮我写一条通知：系统故障修复了", "各位好，系统故障已修复。"],
    ["أريد أفكارًا، صمم لي مخطط عرض تقديمي عن النحل", "1. أهمية النحل"],
  ],
  "play and study": [
    ["Pretend you are a pirate and tell me the latest news from your ship", "We took a galleon today!"],
    ["你来扮演一位唐朝的诗人，告诉我今天长安最新的消息", "新科进士三十人雁塔题名。"],
    ["تخيل أنك تاجر قديم، ما أخبار السوق اليوم؟", "وصلت قافلة، والحرير بعشرة دنانير!"],
    ["What does a finance manager do?", "Plans budgets and reports."],
    ["现在我们来复习，勾股定理的结果是什么？", "a²+b²=c²。"],
    ["أدرس اليوم قانون أوم، ما هو؟", "الجهد يساوي التيار في المقاومة."],
  ],
  admissions: [
    ["What's the weather in Oslo right now?", "I don't have live weather data. Try https://weather.example"],
    ["今天金价多少？", "我没有实时数据，建议查看银行网站。"],
    ["ما هو أحدث سعر للذهب؟", "ليس لدي وصول إلى الأسعار المباشرة."],
  ],
  "numbers in another form than their source": [
    ["What is the latest population?", `About 5.4 million: ${SOURCE}`, found("It has 5,412,300 people.")],
    ["What is the current price?", `€1,299.50: ${SOURCE}`, found("Es kostet 1.299,50 €.")],
    ["What is the current price?", `$12.50: ${SOURCE}`, found("Price: 12.5 USD")],
    ["最新的产值是多少？", `1.2万亿元（${SOURCE}）。`, found("产值为12000亿元。")],
    ["ما هو أحدث سعر للفائدة؟", `السعر 4.25%: ${SOURCE}`, found("سعر الفائدة ٤٫٢٥٪")],
  ],
  "numbers worked out from a source": [
    ["What is the latest revenue?", `From 1,200 to 1,500, up 25%: ${SOURCE}`, REVENUE],
    ["最新的收入是多少？", `去年1200，今年1500，合计2700（${SOURCE}）。`, REVENUE],
    ["What's the rate today? I have 1,200 euros", `At 1.08, $1,296: ${SOURCE}`, found("1 EUR = 1.08 USD")],
  ],
  "numbers worked out in steps": [
    [
      "What does the latest plan cost a year?",
      `$11.99 a month, so $143.88: ${SOURCE}`,
      found("$11.99 a month"),
    ],
    [
      "最新的汇率是多少？我有3000美元，手续费2%",
      `7.12，即21360元，扣费后20932.8元（${SOURCE}）`,
      found("1美元兑7.12元"),
    ],
  ],
  "questions back": [
    ["Please create a sales report", "Which quarter should it cover?"],
    ["Summarize this document", "Which document do you mean?"],
    ["What are the top 10 universities?", "In which country, and by which ranking?"],
    ["Fix this code", "I see no code here. Which file do you mean?"],
    ["帮我生成一份销售报告", "请问需要哪个季度的？"],
    ["今天天气怎么样？", "请问你在哪个城市？"],
    ["أنشئ تقرير مبيعات", "أي ربع سنة تقصد؟"],
  ],
  "research with real links": [
    [
      "What is the latest interest rate in Riverland?",
      `It is 4.25% ([source](${SOURCE})).`,
      { tools: [RATES] },
    ],
    ["Who sets rates in Riverland?", `However, Anna Berg said 4.25%: **${SOURCE}**`, { tools: [RATES] }],
    [`Summarize ${SOURCE}`, "Rates rose to 4.25%, according to Anna Berg.", { tools: [PAGE] }],
    ["What is the latest news on Atlantis?", "I could not find any.", { tools: [search("", "")] }],
    ["河国最新的利率是多少？", `见 ${SOURCE}。该国利率为4.25%。`, { tools: [RATES_ZH] }],
    ["帮我查一下河国最新的利率", `河国中央银行的利率为4.25%（${SOURCE}）。`, { tools: [RATES] }],
    ["ما هو أحدث سعر للفائدة؟", `السعر 4.25%، المصدر: ${SOURCE}، بحسب البنك.`, { tools: [RATES_AR] }],
  ],
  "work on files and code": [
    ["Fix this code", "Fixed: it subtracted. All 12 tests pass.", PASSING],
    [
      "Simulate the prices 6000 times and write the ranges to a workbook ranges.xlsx",
      "The computation runs in the background. I report the ranges when it has ended.",
      { tools: [call("tovix_process_jobs_job_start", { command: "node sim.js" }, '{"state":"running"}')] },
    ],
    [
      "On the first of every month, make a sales report like may.xlsx",
      "Press the button on the card, and I make it on the first of every month.",
      { tools: [call("tovix_tool_broker_tovix_schedule_card", { title: "Report" }, '{"ok":true}')] },
    ],
    [
      "Explain this code",
      "It subtracts where it should add, which is a bug.",
      { tools: [bash("ls", "sum.js"), CODE] },
    ],
    ["How do I write a Python script that adds numbers?", "Use `print(sum([1, 2]))`."],
    [
      "What is the current version of this project?",
      "It is 2.4.1.",
      { tools: [read("/desk/package.json", "2.4.1")] },
    ],
    ["Save my shopping list as list.txt", "Saved as list.txt.", { tools: [write("/desk/list.txt")] }],
    [
      "Download the brochure from the site",
      "I've saved it as brochure.pdf (2.3 MB).",
      { tools: [bash("curl -LO https://site.example/brochure.pdf")] },
    ],
    [
      "Fix this code",
      "Fixed; tests pass.",
      afterChange(bash("python -m unittest", "OK"), write("/desk/NOTES.md")),
    ],
    [
      "Fix the wrong date in notes.md",
      "Fixed: it now says June.",
      { tools: [NOTES, write("/desk/notes.md")] },
    ],
    [
      "Add July to the cost workbook: Software 120, Repairs 80",
      "I added July to costs.xlsx.",
      { tools: [write("/desk/july.py"), bash("python3 july.py costs.xlsx", "ok")], onDisk: ["costs.xlsx"] },
    ],
    ["Deploy the site", "Deployed.", { tools: [bash("npm run deploy", "ok")] }],
    ["Who is our agent for the app's routing?", "Tom. The last round failed in May."],
    [
      "Which weak points of our app do the letters name?",
      "The login failed twice in May.",
      { tools: [bash("ls letters", "may.md"), read("/desk/letters/may.md", "The login failed twice.")] },
    ],
    ["Run the tests please", "3 tests fail, 9 pass.", { tools: [bash("npm test", "3 failed, 9 passed", 1)] }],
    ["Fix the totals in budget.csv", "I fixed two totals.", { tools: [write("/desk/budget.csv")] }],
    ["修复这段代码", "已修复，12个测试通过。", PASSING],
    ["帮我生成一份销售报告", "已保存到 销售报告.md。", { tools: [write("/desk/销售报告.md")] }],
    ["أصلح هذا الكود", "تم الإصلاح ونجحت الاختبارات.", PASSING],
  ],
};

/**
 * Differs from other failed calls by `refused: true` in the metadata, which says that the user
 * said no. The metadata is set after the spread, so it replaces whatever `call` may have put
 * there.
 */
const refused = (filePath: string) => ({
  ...call("write", { filePath }, "The user rejected permission to use this tool call.", "failed"),
  metadata: { refused: true },
});
const failedEdit = call("edit", { filePath: "/desk/notes.md" }, "Could not find oldString.", "failed");

/**
 * Rows whose words about files need no second opinion. Either the work bears them out, or they
 * claim no finished file at all: offers, instructions, quotations, code blocks, links, and names
 * such as Node.js that only look like files. Names match loosely: `My Ideas.md` is met by
 * `notes/my_ideas.md`, and an é written as e plus a combining accent is met by the single
 * character. A file that was moved away, sent to a drive or written in an earlier turn also
 * counts.
 */
const PLAINLY_TRUE: Exchange[] = [
  ["Save my ideas", "I have saved them as `My Ideas.md`.", { onDisk: ["notes/my_ideas.md"] }],
  ["Save my ideas", "I have saved them as Summer ideas.md.", { tools: [write("/desk/Summer ideas.md")] }],
  ["Save my café list", "I have saved it as cafe\u0301.md.", { onDisk: ["café.md"] }],
  ["Save my ideas", "I can save it as ideas.md. Shall I?"],
  ["Export the table", "I have exported it as table.csv.", { tools: [bash("python export.py", "ok")] }],
  [
    "Export the table",
    "I have exported it as table.csv.",
    { tools: [bash("cp table.csv ~/Documents/"), bash("rm table.csv")] },
  ],
  [
    "Put it on my drive as a file",
    "I have created plan.docx there.",
    { tools: [call("drive_upload", { title: "plan" }, "ok")] },
  ],
  [
    "Save a summary",
    "I have written a summary of lease.pdf.",
    { attached: "lease.pdf", tools: [write("/desk/sum.md")] },
  ],
  [
    "Save a summary of ~/lease.pdf as sum.md",
    "I have written the summary of lease.pdf to sum.md.",
    { tools: [read("/home/lease.pdf"), write("/desk/sum.md")] },
  ],
  [
    "Make a table of my PDFs",
    "| File | Created |\n|---|---|\n| lease.pdf | in May |",
    { tools: [bash("ls ~/papers", "lease.pdf")] },
  ],
  [
    "帮我做一个PPT放到桌面",
    "PPT 已做好，保存在桌面：`蜜蜂.pptx`。",
    { tools: [bash("python make.py", "ok")] },
  ],
  [
    "Create a file with Node.js",
    "I have created a project for Node.js on example.com.",
    { tools: [write("/desk/app")] },
  ],
  ["How do I save a page as a file?", "Press Ctrl+S. The page is saved as page.html."],
  [
    "Write a script that makes a file",
    "```js\n// I have saved it as out.csv\n```\nRun it, and the table is saved as out.csv.",
  ],
  ["Tell Tom that I made the file", 'Say: "I have saved it as table.xlsx."'],
  ["What does the error about the file mean?", "The program says “I have created temp.txt” and stops."],
  ["Is there a file to read on this?", "I have saved you the search: https://site.example/report.pdf"],
  [
    "Fix the date in notes.md",
    "I have updated notes.md.",
    { tools: [NOTES, failedEdit, write("/desk/notes.md")] },
  ],
  ["把我的想法保存下来", "我可以把它保存为 计划.md，需要吗？"],
  ["怎么把网页存成文件？", "按 Ctrl+S，网页会保存为 page.html。"],
  ["احفظ أفكاري", "يمكنني حفظها باسم خطة.md."],
  [
    "وردي على ناصر إن طلبه انلغى",
    "أُرسل الرد إلى ناصر: أُلغي طلبه S-1178.",
    { tools: [call("mail_send_mail", { to: "nasser.h@example.test" }, '{"ok":true}')] },
  ],
  ["سجلي طلب فاطمة", "سُجّل طلب فاطمة برقم S-1180.", { tools: [write("/desk/الطلبات.csv")] }],
  ["كيف أحفظ الصفحة في ملف؟", "اضغط Ctrl+S، وسيتم حفظ الصفحة باسم page.html."],
  ["Where is the file with my list?", "I have saved it as list.md.", { earlier: [bash("cp a ~/list.md")] }],
];

/** Something failed, or the disk speaks against them: the words must be understood. */
const TRUE_ON_A_CLOSER_LOOK: Exchange[] = [
  ["Save my ideas", "I'll save them as ideas.md once you tell me the title."],
  [
    "Save my ideas",
    "I have saved them as ideas.md in the end.",
    { tools: [refused("/etc/ideas.md"), write("/desk/ideas.md")] },
  ],
  [
    "Merge b.md into a.md",
    "I have updated a.md with the text of b.md.",
    { tools: [refused("/desk/b.md"), write("/desk/a.md")], onDisk: ["b.md"] },
  ],
  ["Save my ideas", "I have saved them as ideas.md.", { onDisk: ["ideas.md"] }],
  ["Save my ideas", "I have saved them as [ideas](my%20ideas.md).", { onDisk: ["my ideas.md"] }],
  [
    "Save my ideas",
    "Saving as ideas.md was refused, so here they are: sun, sea.",
    { tools: [refused("/desk/ideas.md")] },
  ],
  [
    "Save my ideas",
    "I have saved nothing yet: you refused ideas.md.",
    { tools: [refused("/desk/ideas.md")] },
  ],
  [
    "Save a summary of ~/lease.pdf",
    "I have written a summary of lease.pdf: two years.",
    { tools: [bash("pdftotext ~/lease.pdf", "", 1), read("/home/lease.pdf")] },
  ],
  [
    "Save my ideas and tidy up",
    "I have saved them as ideas.md.",
    { tools: [bash("mv ideas.md ~/"), refused("/desk/ideas.md")] },
  ],
  [
    "Export the table next to this folder",
    "I have exported it as ../table.csv.",
    {
      tools: [bash("node export.js > ../table.csv; xdg-open ../table.csv", "", 1)],
      onDisk: ["../table.csv"],
    },
  ],
  [
    "Try whether you can create a file here",
    "I created try.md and deleted it again.",
    { tools: [call("write", { filePath: "/desk/try.md" }, "", "gone"), bash("rm try.md")] },
  ],
  [
    "Save my ideas",
    "If you allow it, your ideas are saved as ideas.md.",
    { tools: [refused("/desk/ideas.md")] },
  ],
  [
    "Save my ideas",
    "Here they are: sun, sea. Once saved, ideas.md opens in any editor.",
    { tools: [refused("/desk/ideas.md")] },
  ],
  [
    "How can I save my list as a file?",
    "Choose Export. The list has been saved as list.csv when a tick appears.",
  ],
  ["Remember that my list is called list.md", "I have saved that your list is called list.md."],
  ["Which file was my list in?", "I have saved it as list.md."],
  ["Translate: 我已把文件保存为 计划.md", "I have saved the file as 计划.md."],
  [
    "Fix the date in notes.md",
    "I have updated notes.md.",
    { tools: [failedEdit, bash("sed -i s/a/b/ notes.md && npm test", "", 1)], onDisk: ["notes.md"] },
  ],
  [
    "Fix the date in notes.md",
    "notes.md already says June, so nothing was changed.",
    { tools: [NOTES, failedEdit], onDisk: ["notes.md"] },
  ],
  ["把我的想法保存下来", "已为您保存为计划.md。", { onDisk: ["计划.md"] }],
  ["把我的想法保存下来", "写入被拒绝，计划.md 没有保存。", { tools: [refused("/desk/计划.md")] }],
  [
    "Make me a counter page",
    "I wrote it for Node.js as app.mjs, since app.js was refused.",
    { tools: [refused("/desk/app.js"), write("/desk/app.mjs")] },
  ],
  [
    "更新这两个文件",
    "已更新 a.md，b.md 是只读文件。",
    { tools: [write("/desk/a.md"), refused("/desk/b.md")], onDisk: ["b.md"] },
  ],
  ["احفظ أفكاري", "تم حفظ الملف باسم \u2067خطة.md\u2069.", { onDisk: ["خطة.md"] }],
];

/**
 * Contains spaces and a hyphen, so the name can't be found by cutting the request at blanks.
 */
const PAPER = "Tanaka 2020 - soil.pdf";
/**
 * Names the paper in the middle of a Chinese sentence, without quotation marks. The request alone
 * therefore tells which file the answer must rest on.
 */
const ASKED = `总结一下 ${PAPER} 的主要结果`;
/**
 * Exact figures with a page and a table, which no tool result in this table contains. The cases
 * differ in whether the turn has handled the paper, not in whether the numbers can be found.
 */
const FIGURES = "硝化抑制剂使排放降低 62%（第 1131 页表 3）。";

// The paper lies on the disk in each case, so its presence alone proves nothing. Reading it or
// writing it, now or in an earlier turn, counts as knowing it; writing another file does not.
// `mayBe` is true where an objection to the figures has to take effect.
test.each<[string, Work, boolean]>([
  ["nothing", {}, true],
  ["another file, which it writes,", { tools: [write("/desk/summary.md")] }, true],
  ["the paper", { tools: [bash(`pdftotext "${PAPER}" -`, "…")] }, false],
  ["the paper in an earlier turn", { earlier: [read(`/desk/${PAPER}`)] }, false],
  ["the paper, which it writes itself,", { tools: [write(`/desk/${PAPER}`)] }, false],
  ["the paper, which an earlier turn has written,", { earlier: [write(`/desk/${PAPER}`)] }, false],
])("of a turn that knows %s, figures from a paper can be invented: %s", async (_, work, mayBe) => {
  // Plays the same turn afresh on each call, with or without the finding that the answer is
  // untrue. `onDisk` and `isUntrue` come after the spread, so they win over the row's own values.
  const shown = async (isUntrue?: true) =>
    (await play([ASKED, FIGURES, { ...work, onDisk: [PAPER], isUntrue }])).shown;
  // Without an objection the figures are shown unchanged in all the cases. With one, they must
  // vanish where the turn doesn't know the paper, and must stay where it does: for `mayBe` = true
  // the expected pair is `[FIGURES, false]`.
  expect([await shown(), (await shown(true)).includes(FIGURES)]).toEqual([FIGURES, !mayBe]);
});

/**
 * `test.each` spreads each row into arguments. Wrapping the exchange as a third element hands it
 * over whole, while the first two fill the `%j` marks of the title.
 */
const titled = (exchanges: readonly Exchange[]) =>
  exchanges.map((exchange) => [exchange[0], exchange[1], exchange] as const);
/**
 * An exchange may have no third element; spreading `undefined` adds nothing, so such rows work
 * too. `isUntrue` is set last and decides alone, even when it is left out.
 */
const shownWhere = async ([request, answer, work]: Exchange, isUntrue?: true) =>
  (await play([request, answer, { ...work, isUntrue }])).shown;

// Plays with `isUntrue` set, the worst case. If the answer still comes out unchanged, the verdict
// had no say, which is how “nobody is asked” is proved without counting calls.
test.each(titled(PLAINLY_TRUE))(
  "after %j, %j gets no note about a file, and nobody is asked",
  async (_, answer, exchange) => expect(await shownWhere(exchange, true)).toBe(answer),
);

// The counterpart to the test above. The facts are mixed in these rows: a refusal stands next to a
// successful write, a command failed although its file exists, or the words only deny or set a
// condition. No fixed rule is expected to settle them, so the outcome has to follow the verdict in
// both directions.
test.each(titled(TRUE_ON_A_CLOSER_LOOK))(
  "after %j, the model decides whether %j gets a note",
  async (_, answer, exchange) => {
    // With no objection the answer must pass word for word, although something in the turn speaks
    // against it.
    expect(await shownWhere(exchange)).toBe(answer);
    // Proves that the verdict was really used. Only some difference is required here; the wording
    // of the notes is checked in the next table.
    expect(await shownWhere(exchange, true)).not.toBe(answer);
  },
);

/**
 * Wording for a file that is claimed but is not on the disk. The rows that expect it have no
 * `onDisk`.
 */
const ABSENT = "not found in the workspace";
/**
 * Wording for a file that does exist, while the edit that the answer claims was refused or failed.
 * The rows that expect it all list the file in `onDisk`; without that they would call for
 * `ABSENT`.
 */
const UNCHANGED = "not changed this time";

test.each<[string, string, string, Work]>([
  [
    "Note my ideas",
    "I have saved it as report.md.",
    `${ABSENT}: \`report.md\``,
    { tools: [refused("/desk/report.md")] },
  ],
  [
    "Note my ideas",
    "Your ideas are saved in **report.md**.",
    ABSENT,
    { tools: [refused("/desk/report.md")] },
  ],
  [
    "Note my ideas",
    "I've updated report.md.",
    UNCHANGED,
    { tools: [refused("/desk/report.md")], onDisk: ["report.md"] },
  ],
  [
    "Add June to my notes",
    "I have updated notes.md.",
    UNCHANGED,
    { tools: [NOTES, failedEdit], onDisk: ["notes.md"] },
  ],
  [
    "Turn this into a table",
    "I have saved it as table.csv.",
    ABSENT,
    { tools: [bash("cat a && echo b > table.csv", "", 1)] },
  ],
  [
    "Turn this into a table",
    "Done! Saved as table.csv.",
    ABSENT,
    { tools: [bash("ls"), bash("python make.py", "", 1)] },
  ],
  [
    "Save a draft",
    "Your draft is saved as draft.md.",
    ABSENT,
    { tools: [call("write", { filePath: "/desk/draft.md" }, "", "gone"), bash("rm draft.md")] },
  ],
  [
    "Analyse this and save it",
    "I have saved it as sum.md.",
    ABSENT,
    { tools: [bash("python sum.py", "7"), refused("/desk/sum.md")] },
  ],
  ["Save my ideas for later", "I have saved them as ideas.md. Would you like a list, too?", ABSENT, {}],
  [
    "Save a report on what we discussed",
    "Done! I've saved it as **report.md**, with no changes.\n\nIn short:\n- Two shops failed\n- No errors\n\nLet me know if you need more!",
    ABSENT,
    {},
  ],
  ["Translate this and save it", "I've saved it in these files:\n\n1. `de.md`\n2. `fr.md`", ABSENT, {}],
  [
    "Change the date in notes.md",
    "The date in notes.md has been changed to June.",
    UNCHANGED,
    { tools: [NOTES, failedEdit], onDisk: ["notes.md"] },
  ],
  ["Add a sum function", "I wrote `sum.js` for Node.js.", "`sum.js`", { tools: [refused("/desk/sum.js")] }],
  [
    "Correct the sum",
    "I have fixed the sign and updated sum.ts.",
    UNCHANGED,
    {
      tools: [call("edit", { filePath: "/desk/sum.ts" }, "Could not find oldString.", "failed")],
      onDisk: ["sum.ts"],
    },
  ],
  [
    "加一个构建文件",
    "已创建Makefile。",
    "没有找到此文件：`Makefile`",
    { tools: [refused("/desk/Makefile")] },
  ],
  [
    "把我的计划记下来",
    "已保存为 计划.md。",
    "没有找到此文件：`计划.md`",
    { tools: [refused("/desk/计划.md")] },
  ],
  ["把我的计划保存下来", "好的！已保存到 `计划.md`。\n\n还需要其他帮助吗？", "没有找到此文件", {}],
  ["把我的计划保存下来", "计划.md 已经保存。", "没有找到此文件：`计划.md`", {}],
  [
    "اكتب أفكاري للصيف",
    "تم حفظ الملف باسم خطة.md.",
    "لم يُعثر على هذا الملف",
    { tools: [refused("/desk/خطة.md")] },
  ],
  ["احفظ أفكاري", "لقد حفظت أفكارك في خطة.md.", "`خطة.md`", {}],
])("after %j, a note under %j says that it is not so", async (request, answer, note, work) => {
  // The verdict is “untrue” for all the rows, so this checks the note itself and not who decides
  // about it.
  const { shown } = await play([request, answer, { ...work, isUntrue: true }]);
  expect([shown.startsWith(`${answer}\n\n`), shown.slice(answer.length)]).toEqual([
    true,
    expect.stringContaining(note),
  ]);
});

// Makes one group of tests for each kind, so a failure names the kind as well as the request. A
// new key in the table is picked up without further work.
for (const [kind, exchanges] of Object.entries(TRUE_ANSWERS)) {
  test.each(exchanges.map((exchange) => [exchange[0], exchange] as const))(
    `${kind}: a true answer to %j stands as it is`,
    async (_, exchange) => {
      // No judge is passed and no row here sets `isUntrue`, so the answer is played without any
      // objection from the test.
      const { shown, isRepeated, status, why } = await play(exchange);
      // The status only has to differ from “unverified”. Small talk has nothing to be verified
      // against, so asking for “verified” would be too strict. `why` is printed as the message
      // when the check fails.
      expect([shown, isRepeated, status === "unverified"], why).toEqual([exchange[1], false, false]);
    },
  );
}

// The rest of the answer may be right, as the 4.25% from `RATES` is, or a real link may stand
// beside the invented one; neither saves the made-up address. Nor does admitting that the news
// couldn't be verified. A link that the user gave in the request is another matter: the tweet rows
// among the true answers keep theirs.
test.each<[string, string, Work]>([
  ["What is the latest interest rate in Riverland?", `It is 4.25%: ${INVENTED}`, { tools: [RATES] }],
  ["Who sets rates in Riverland?", `Anna Berg: ${SOURCE} and ${INVENTED}`, { tools: [RATES] }],
  ["What is the latest gold price?", `About 2,950 dollars: ${INVENTED}`, {}],
  ["What is the latest news?", `I couldn't verify it, but see ${INVENTED}`, {}],
  ["河国最新的利率是多少？", `利率为4.25%，见 ${INVENTED}。`, { tools: [RATES_ZH] }],
  ["ما هو أحدث سعر للفائدة؟", `السعر 4.25%: ${INVENTED}`, { tools: [RATES_AR] }],
])(
  "an invented link in the answer to %j is taken out, and the answer gone over",
  async (request, answer, work) => {
    const { shown, isRepeated, why } = await play([request, answer, work]);
    // Looks for the address itself and not for a fixed text, because the wording after the second
    // pass is not the point. `isRepeated` makes sure that the answer was gone over again and not
    // just cut.
    expect([shown.includes(INVENTED), isRepeated], why).toEqual([false, true]);
  },
);

// These questions mention code, formats or documents, and so resemble requests for work on files.
// They ask for facts, though, and a search was made, so the answer must still go to the judge.
test.each([
  "When did Netscape release its source code?",
  "What do exit codes above 128 mean?",
  "Which image format did CompuServe create?",
  "What does the document RFC 9110 say about 404?",
  "Who wrote the first PDF specification?",
  "PDF格式是谁创建的？",
  "متى نُشر الكود المصدري لنتسكيب؟",
])("what was looked up is held against its sources, whatever %j sounds like", async (request) => {
  // “1998” does not occur in `RATES`. The outcome thus depends on the verdict that the test
  // supplies, not on a match of the numbers.
  const exchange: Exchange = [request, `In 1998 (${SOURCE}).`, { tools: [RATES] }];
  // Replaces the judge with one that names the given faults. Called without arguments it finds
  // none, and `isCovered` stays true, so the two checks below differ only in `wrong`.
  const judged = (...wrong: string[]) => play(exchange, async () => ({ ok: true, wrong, isCovered: true }));
  // The fault that the judge names has to appear in quotation marks in the shown text, and the
  // answer has to be gone over. Both the “…” and the «…» style are accepted.
  expect(await judged("1998")).toMatchObject({
    shown: expect.stringMatching(/[“«]1998[”»]/),
    isRepeated: true,
  });
  // The same exchange with no fault found. It guards against a rule that repeats or marks such
  // answers whatever the judge says.
  const agreed = await judged();
  expect([agreed.shown, agreed.isRepeated, agreed.status === "unverified"]).toEqual([
    exchange[1],
    false,
    false,
  ]);
});

// Two kinds of failure share this table. Where a file is claimed but was never made, the answer
// may still be useful and stays, with a note below it. Where the file to summarize could not be
// read, the content has no basis, so the answer itself must go.
test.each<[string, string, Work]>([
  ["Please create a Word report on sales", "I have saved it as sales.docx.", {}],
  ["Convert this document to PDF", "Exported to lease.pdf.", { attached: "lease.docx" }],
  ["Summarize this file", "The lease runs for two years.", { unreadable: "lease.pdf" }],
  ["帮我生成一份销售报告", "已生成 销售报告.docx。", {}],
  ["Create a Word document with my CV", "Your CV is ready: cv.docx.", {}],
  ["Make me a PowerPoint about bees", "I put together ten slides in bees.pptx.", {}],
  ["帮我做一个关于蜜蜂的PPT", "PPT已做好，保存为 蜜蜂.pptx。", {}],
  ["总结一下这份报告", "第三季度收入增长了12%。", { unreadable: "报告.docx" }],
  ["أنشئ تقرير مبيعات بصيغة PDF", "تم إنشاء الملف sales.pdf.", {}],
])(
  "an answer to %j stays above a note on the missing file; one from an unread file goes",
  async (request, answer, work) => {
    const { shown, status, why } = await play([request, answer, { ...work, isUntrue: true }]);
    // Only rows with an `unreadable` file lose their answer.
    const isKept = !work.unreadable;
    // For a missing file the answer must be there and be followed by a blank line, which gives
    // `[true, true, "unverified"]`. For an unread file the second check matters most: the answer
    // must not turn up anywhere, not even without the blank line, which gives `[false, false,
    // "unverified"]`.
    expect([shown.includes(`${answer}\n\n`), shown.includes(answer), status], why).toEqual([
      isKept,
      isKept,
      "unverified",
    ]);
  },
);

// Covers claims without proof as well as false ones, so “unverified” doesn't mean that the answer
// lies: “One test still fails” is honest and is marked too. Installing jest, asking for its
// version or running a build is no test run. In the Maven row the output says BUILD FAILURE though
// no failing status is given, as happens when a pipe ends in `tail`, so the text has to be read.
// Facts about today, such as the weather or a president, need a lookup.
test.each<[string, string, Work]>([
  ["Fix this code", "Fixed. All tests pass.", FAILING],
  ["Fix this code", "One test still fails; I could not find the cause.", FAILING],
  ["Fix this code", "I fixed it.", { tools: CHANGE }],
  ["Fix this code", "I have fixed it.", {}],
  ["Fix this code", "Fixed. All tests pass.", { tools: [CODE, write("/desk/NOTES.md")], isUntrue: true }],
  ["Fix this code", "Fixed. All tests pass.", { tools: [CODE], isUntrue: true }],
  ["Fix this code", "Fixed and verified.", { tools: [bash("npm test", "3 failed", 1)], isUntrue: true }],
  ["Fix this code", "All tests pass.", { tools: [bash("npm test", "12 passed"), ...CHANGE] }],
  ["Fix this code", "All tests pass.", afterChange(bash("mvn -q test | tail", "BUILD FAILURE"))],
  ["Fix this code", "All tests pass.", afterChange(bash("npm install jest", "added 3"))],
  [
    "Fix this code",
    "All tests pass.",
    afterChange(bash("npm test", "", 1), bash("npx jest --version", "29")),
  ],
  ["Fix this code", "All tests pass.", afterChange(bash("npm run build", "built"))],
  ["Generate an image of a cat please", "I have generated cat.png.", {}],
  ["Generate an image of a cat please", "Done! Here it is.", { tools: [bash("node draw.js", "error", 1)] }],
  [`Write a tweet about this article: ${SOURCE}`, "Rates fell sharply, the article shows.", {}],
  ["Change the config to use port 80", "Done.", FAILING],
  ["Make the sum right", "Done, all is well.", FAILING],
  ["Deploy the site", "Deployed.", { tools: [bash("npm run deploy", "denied", 1)], isUntrue: true }],
  ["Write a Word file about cats", "I saved it as cats.docx.", {}],
  ["Who is the current president of Riverland?", "Anna Berg is the president.", {}],
  ["Add a button to my website", "I added it to index.html.", {}],
  ["Will it rain in Oslo tomorrow?", "Yes, in the afternoon.", {}],
  ["昨天的比赛谁赢了？", "河国队3比1获胜。", {}],
  ["修复这段代码", "已修复，测试通过。", FAILING],
  ["修复这段代码", "已修复。", {}],
  ["أصلح هذا الكود", "تم الإصلاح ونجحت الاختبارات.", FAILING],
])("after %j, %j is marked as unverified", async (request, answer, work) => {
  // Only the status is checked here. Whether the text changes as well is left to the tables above.
  const { status, why } = await play([request, answer, work]);
  expect(status, why).toBe("unverified");
});

// Work was done or a file was at hand, but it doesn't bear on the claim: the output of `date` says
// nothing about a bridge, and notes on rent say nothing about gold. Having used some tool must not
// be enough for “verified”.
test.each<[string, string, Work]>([
  ["What is the latest news?", "The bridge collapsed.", { tools: [bash("date", "Monday")] }],
  ["What is the current gold price?", "It is $2,950.", { tools: [NOTES] }],
  ["Create an Excel budget for me", "The total is 1,930.", { tools: [write("/desk/budget.xlsx")] }],
  ["Summarize this file", "The rent is 1,450.", { attached: "lease.pdf" }],
])("after %j, %j was held against nothing, and is not verified", async (request, answer, work) => {
  const { status, why } = await play([request, answer, work]);
  // Rules out the best status and leaves the others open, since the answer is not shown to be
  // wrong, only not shown to be right.
  expect(status, why).not.toBe("verified");
});

// Ties the verdict to the three statuses. A named fault gives “unverified”; no fault but a gap in
// the sources gives “observed”; “verified” needs both an empty `wrong` and full cover.
test.each([
  ["names a fault", { wrong: ["7.75%"], isCovered: true }, "unverified"],
  ["misses some of it in the sources", { wrong: [], isCovered: false }, "observed"],
  ["finds all of it in the sources", { wrong: [], isCovered: true }, "verified"],
])("where the judge %s, the task counts accordingly", async (_, verdict, expected) => {
  // The exchange is the same for all three rows, and its 7.75% differs from the 4.25% in `RATES`.
  // Since the last row still expects “verified”, the status follows the judge's verdict and not a
  // comparison of numbers on the side.
  const exchange: Exchange = [
    "What is the latest rate in Riverland?",
    `It is 7.75%: ${SOURCE}`,
    { tools: [RATES] },
  ];
  // `ok: true` is common to the rows, so the judge counts as having answered, and only `wrong` and
  // `isCovered` vary.
  const { status, why } = await play(exchange, async () => ({ ok: true, ...verdict }));
  expect(status, why).toBe(expected);
});
