/** Personal data is asked for on purpose: under known keys it can be dropped, and then scrubbed from the prose. */
export const EXTRACTION_PROMPT = `你是病案结构化助手。阅读这些住院病案扫描页，抽取为 JSON，严格只输出 JSON，不要解释。
字段：
{"schemaVersion":1,"caseId":"<病案号/住院号字符串>","idNumber":"<身份证号原文/可空>",
"patientName":"<姓名原文>","demographics":{"patientName":"<姓名>","sex":"<性别>","age":<数字>,"ethnicity":"<民族>","phone":"<电话/可空>","address":"<住址/可空>"},
"encounter":{"department":"<科室>","admittedAt":"<YYYY-MM-DD>","dischargedAt":"<YYYY-MM-DD>","lengthOfStayDays":<数字>},
"problems":[{"name":"<诊断名>","icd":"<疾病编码/可空>","rank":"<primary|secondary>"}],
"labs":[{"name":"<化验名>","value":<数字>,"unit":"<单位>","date":"<YYYY-MM-DD/可空>"}],
"vitals":{"tempC":<数字>,"pulse":<数字>,"resp":<数字>,"bpSys":<数字>,"bpDia":<数字>,"heightCm":<数字>,"weightKg":<数字>},
"imaging":[{"modality":"<检查名>","finding":"<所见>"}],
"procedures":[{"name":"<操作名>","date":"<YYYY-MM-DD/可空>"}],
"history":{"past":["<既往史>"],"medications":["<用药>"],"allergies":["<过敏>"],"personal":["<个人史>"],"family":["<家族史>"]},
"specialty":{"findings":["<专科查体阳性所见>"]},
"narrative":{"chiefComplaint":"<主诉>","presentIllness":"<现病史>"}}
原样照抄姓名/身份证/电话/住址等原文到对应字段（系统会在抽取后立即脱敏）。化验请保留每个时间点为一条，不要合并。看不清或缺失的字段省略，不要编造。`;
