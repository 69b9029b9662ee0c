/*
 * Shows the daily brief as a modal: a greeting, the report's sections, and a footer with today's
 * target range. The report comes in as a prop and is handed unchanged to the five imported
 * sections, while texts, language and the user come from hooks. Nothing is loaded or stored here,
 * so closing rests wholly with the caller.
 */
import { Button } from '@mantine/core';
import type { YesterdayReport } from '../../../shared/dashboard.ts';
import { formatDayLabel } from '../../shell/calendar.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { DesktopModal } from '../../shell/ui/modal.tsx';
import { useAuth } from '../../shell/window-context.tsx';
import { Score, TopDriver, Mix, KeyFigures, People } from './sections.tsx';
import styles from './yesterday-report.module.css';

interface YesterdayReportModalProps {
  /**
   * The forecast's two bounds are in cents and are written in the report's own currency.
   */
  report: YesterdayReport;
  /**
   * Called by the modal and by the footer's button alike. That button does no navigation of its
   * own, so whatever should show afterwards is up to the caller.
   */
  onClose: () => void;
}

/** The daily brief: how yesterday went, and what matters first today. */
export default function YesterdayReportModal({ report, onClose }: YesterdayReportModalProps) {
  const { say, language } = useTexts();
  return (
    <DesktopModal
      title={say('Yesterday report', 'Gårdagens rapport')}
      subtitle={formatDayLabel(report.reportDay, language, {
        weekday: 'long',
        month: 'long',
        day: 'numeric',
        year: 'numeric',
      })}
      closeLabel={say('Close report', 'Stäng rapport')}
      width="cards"
      onClose={onClose}
    >
      <div className={styles.brief}>
        <Greeting />
        <div className={styles.pair}>
          <Score report={report} />
          <TopDriver report={report} />
        </div>
        <Mix report={report} />
        <KeyFigures report={report} />
        <People report={report} />
        <footer className={styles.foot}>
          <div>
            <small>{say('SMART TARGET TODAY', 'SMART MÅL IDAG')}</small>
            <strong>
              {formatCents(report.forecast.lowCents, report.currency)}–
              {formatCents(report.forecast.highCents, report.currency)}
            </strong>
            <p>
              {say(
                'A realistic range from your verified 7-day average — not a guess from one day.',
                'Ett rimligt spann baserat på ert verifierade 7-dagarssnitt — inte en gissning från en enda dag.',
              )}
            </p>
          </div>
          <Button onClick={onClose}>{say('Open dashboard', 'Öppna dashboarden')}</Button>
        </footer>
      </div>
    </DesktopModal>
  );
}

function Greeting() {
  const { say } = useTexts();
  const { user } = useAuth();
  // The first word of the display name, so " Lark  Reed " gives "Lark"; else the part of the email
  // before the @. It needs || rather than ??, because splitting a blank name gives an empty text,
  // not undefined.
  const name = user?.displayName?.trim().split(/\s+/)[0] || user?.email?.split('@')[0] || 'there';
  return (
    <div className={styles.greeting}>
      <small>{say('YOUR DAILY BRIEF', 'DIN DAGLIGA BRIEF')}</small>
      <h3>{say(`Good morning, ${name}.`, `God morgon, ${name}.`)}</h3>
      <p>
        {say(
          'Here is what drove yesterday — and what matters most today.',
          'Det här drev resultatet igår — och det här är viktigast idag.',
        )}
      </p>
    </div>
  );
}
