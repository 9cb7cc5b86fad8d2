/** How a model writes a schedule. */
export const SCHEDULE_SHAPES = `{"type":"once","at":"date and time on the user's clock, such as 2026-12-24T09:00:00; an offset follows only for another time zone that they name"}
{"type":"daily","hour":0-23,"minute":0-59}
{"type":"daily_times","times":[{"hour":0-23,"minute":0-59}]}
{"type":"weekly","weekday":0-6 (0 = Sunday),"hour":0-23,"minute":0-59}
{"type":"weekdays_times","weekdays":[0-6],"times":[{"hour":0-23,"minute":0-59}]}
{"type":"monthly","dayOfMonth":1-31 (31 = the last day of every month) or a list of them,"hour":0-23,"minute":0-59}
{"type":"interval","every":positive integer,"unit":"minute"|"hour"|"day","start":"the first run, as in "once"; needed when a time of day or a weekday is named"}
{"type":"hourly","every":positive integer,"minute":0-59}
{"type":"daily_window_interval","startHour":0-23,"startMinute":0-59,"endHour":0-23,"endMinute":0-59,"every":positive integer,"unit":"hour","minute":0-59}
Ranges such as Monday to Friday at 10 and 11 use "weekdays_times".
Every other Friday at 15:00 is an interval of 14 days whose "start" is the next Friday at 15:00.
An hour without its half of the day is the one that people mean: a reminder "at 3" is 15:00.
All but "once" can have more fields, which leave out or move days:
"months":[1-12]: only in these. A date of each year is "monthly" with its month, as "dayOfMonth":12,"months":[3] for 12 March.
"calendar":"chinese": "dayOfMonth" and "months" of "monthly" are then those of the Chinese calendar. A birthday on 八月十六 is "dayOfMonth":16,"months":[8],"calendar":"chinese", and 初一十五 is "dayOfMonth":[1,15],"calendar":"chinese". 30 is the last day of each month. With "months" no leap month counts, so what fell into one comes in the month of its number.
"weeks":[1-5]: of "weekly" or "weekdays_times", only the first to fourth such weekday of a month (5 = the last of every month).
"firstDay" and "lastDay": "2027-03-01" begins or ends it for good. Both as "04-15" and "10-15" hold each year.
"except":[0,6,{"firstDay":"2027-03-13","lastDay":"2027-03-20"}]: not on these weekdays and days, as on weekends and while the user is away.
"instead":"before" or "after" moves a run on a day of "except" to the nearest other day. On the 28th, or on the Friday before a weekend: "dayOfMonth":28,"except":[0,6],"instead":"before". To give way to public holidays, it needs their dates in "except".
"instead":"uncounted" counts without the days of "except": "dayOfMonth":3 is then the third working day, 31 the last.
"daysBefore":2: two days before the date that the rest names; with "uncounted" two working days before it.
Another time of day from some date on, or in another season, is a task of its own: the first ends on the day before.
Only what no calendar says, as the weather, news or a public holiday, is a condition. Take the shape with the fewest runs that has all wanted ones and add it as "onlyIf", as in "it is no public holiday": at other times the user hears nothing.
Otherwise never give a schedule that runs at other times than the user asked for.`;
