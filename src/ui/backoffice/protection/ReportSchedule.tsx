/*
 * Puts the times of the owner's reports into one line for the card, and lets them be edited in the
 * dialog. The summary reads the stored status, the editor reads and changes the draft, so a change
 * that isn't saved yet doesn't appear in the summary. Both take their day names from `weekdays`,
 * whose positions are the stored day numbers.
 */
import { kinyarwandaWeekdays } from '../../kit/format/dates.ts'
import { withoutEmpty } from '../../kit/format/words.ts'
import { Checkbox, SelectField, Switch, TimeField, useText } from '../../kit/index.ts'
import type { OnlineStatus, PolicyDraft } from './policy.tsx'

/**
 * Taking just these two lets the summary stay a plain function: the component that calls it has
 * already used the hook.
 */
type Words = Pick<ReturnType<typeof useText>, 'l' | 'lang'>

/**
 * The position is the number stored in `reportWeeklyDay`, from 0 for Sunday to 6 for Saturday.
 * Reordering the names would move the schedules already saved, and the Kinyarwanda list has to
 * keep the same order.
 */
const englishWeekdays = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']
/**
 * Any language but 'rw' gets the English names.
 */
const weekdays = (lang: string): readonly string[] => (lang === 'rw' ? kinyarwandaWeekdays : englishWeekdays)

/** "Daily 20:00 · Weekly Sunday 20:00" */
export function reportScheduleSummary(status: OnlineStatus, { l, lang }: Words): string {
  // A schedule that is off yields `false`, which must be dropped before the parts are joined. With
  // just the weekly one on, day 5 and 18:00, the result is "Weekly Friday 18:00".
  const parts = withoutEmpty([
    status.reportDailyEnabled && `${l('Daily', 'Buri munsi')} ${status.reportTime}`,
    status.reportWeeklyEnabled &&
      `${l('Weekly', 'Buri cyumweru')} ${weekdays(lang)[status.reportWeeklyDay]} ${status.reportWeeklyTime}`,
    status.reportMonthlyEnabled &&
      `${l('Monthly', 'Buri kwezi')} ${l('month-end', 'ku mpera z’ukwezi')} ${status.reportMonthlyTime}`,
  ])
  // With all three off, the join gives an empty string, which is falsy, so the sentence after it
  // is shown.
  return parts.join(' · ') || l('Manual Business Updates only', 'Business Updates zoherezwa gusa igihe ubisabye')
}

/**
 * Switching a report off disables its day and time but leaves them in the draft, so they are back
 * when it is switched on again. The checkbox at the end doesn't depend on the daily switch: a
 * report after closing can be chosen without a daily one.
 */
export function ReportSchedule({ draft: { values, field, set } }: { readonly draft: PolicyDraft }) {
  const { l, lang } = useText()
  const time = l('Time', 'Igihe')
  return (
    <section className="protection-part">
      <div className="protection-report">
        <Switch
          leading
          label={l('Daily report', 'Raporo ya buri munsi')}
          help={
            values.businessPulseEnabled
              ? l('Today’s performance and Zedarado Rivod.', 'Imikorere y’umunsi na Zedarado Rivod.')
              : l('Today’s performance summary.', 'Incamake y’imikorere y’umunsi.')
          }
          {...field('reportDailyEnabled')}
        />
        <TimeField label={time} disabled={!values.reportDailyEnabled} {...field('reportTime')} />
      </div>
      <div className="protection-report">
        <Switch
          leading
          label={l('Weekly performance', 'Imikorere y’icyumweru')}
          help={l(
            'Seven-day performance compared with the previous seven days.',
            'Imikorere y’iminsi 7 igereranywa n’iminsi 7 yabanje.',
          )}
          {...field('reportWeeklyEnabled')}
        />
        <SelectField
          label={l('Send day', 'Umunsi')}
          options={weekdays(lang).map((name, day) => [String(day), name])}
          disabled={!values.reportWeeklyEnabled}
          value={String(values.reportWeeklyDay)}
          onChange={(day) => set({ reportWeeklyDay: Number(day) })}
        />
        <TimeField label={time} disabled={!values.reportWeeklyEnabled} {...field('reportWeeklyTime')} />
      </div>
      <div className="protection-report">
        <Switch
          leading
          label={l('Monthly business review', 'Isuzuma ry’ubucuruzi ry’ukwezi')}
          help={l(
            'Calendar-month trends, risks and priorities.',
            'Impinduka z’ukwezi, ibibazo n’iby’ingenzi bikurikiraho.',
          )}
          {...field('reportMonthlyEnabled')}
        />
        <TimeField
          label={l('Month-end time', 'Igihe ku mpera z’ukwezi')}
          disabled={!values.reportMonthlyEnabled}
          {...field('reportMonthlyTime')}
        />
      </div>
      <Checkbox
        label={l(
          'Also send the Daily Report immediately after Daily Closing',
          'Nanone ohereza Raporo ya Buri Munsi ako kanya nyuma yo gusoza umunsi',
        )}
        {...field('reportSendOnClosing')}
      />
    </section>
  )
}
