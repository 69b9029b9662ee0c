/*
 * Shows the dashboard of the browser cockpit: four figures on top, then panels for models, inbox,
 * fan insights and scripts. The figures and the inbox strip come from the cockpit's dashboard
 * resource, the scripts from a list passed in, and the number of models from the window's
 * creators. Each source is subscribed to separately, so each part fills in as its own data
 * arrives. A click on a script goes back to the cockpit, which copies it with the open fan's name
 * filled in.
 */
import { useStore } from 'zustand';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useCreators } from '../../shell/window-context.tsx';
import type { ScriptList } from '../scripts/script-list.ts';
import styles from './browser-cockpit.module.css';
import { FanInsights } from './fan-insights.tsx';
import { FanList } from './fan-list.tsx';
import { ModelsPanel } from './models-panel.tsx';
import { smartListStrip } from './smart-lists.ts';
import { useCockpit } from './use-cockpit.ts';

export function DashboardView({ scripts }: { scripts: ScriptList }) {
  const { cockpit } = useCockpit();
  const { listed } = useCreators();
  const { t } = useTexts();
  // Null until the first answer has come; smartListStrip is given that null as it is.
  const dashboard = useStore(cockpit.dashboard.state, ({ value }) => value);
  const rows = useStore(scripts.state, ({ value }) => value);
  // Undefined while there is no dashboard, which is why each figure taken from it falls back to 0.
  const totals = dashboard?.totals;
  return (
    <>
      <div className={styles.metrics}>
        <MetricTile label="Models" value={listed.length} />
        <MetricTile label="Fans" value={totals?.fan_count ?? 0} />
        <MetricTile label="Revenue tracked" value={formatCents(totals?.total_spend_cents ?? 0)} />
        <MetricTile label="New this week" value={totals?.new_this_week ?? 0} />
      </div>
      <div className={styles.panels}>
        <ModelsPanel />
        <section className={styles.panel}>
          <header>
            <h2>Inbox</h2>
          </header>
          <div className={styles.lists}>
            {smartListStrip(dashboard).map(({ label, count, hint }) => (
              <button key={label} type="button">
                <b>{count}</b>
                {t(label)}
                <small>{t(hint)}</small>
              </button>
            ))}
          </div>
          <FanList
            describe={({ creator_name, handle, platform_fan_id }) =>
              [creator_name, handle || platform_fan_id].filter(Boolean).join(' · ')
            }
            empty="No fans yet. Open a Fansly chat with the extension running, or add a demo tip after creating a model."
          />
        </section>
        <FanInsights />
        <section className={styles.panel}>
          <header>
            <h2>Scripts</h2>
            <small>Click to copy</small>
          </header>
          <ul>
            {rows.map((script) => (
              <li key={script.id}>
                <button
                  type="button"
                  className={styles.script}
                  onClick={() => void cockpit.copyScriptForFan(script)}
                >
                  <small>{script.category}</small>
                  <b>{script.title}</b>
                  <span>{script.body}</span>
                  <small>Used {script.use_count} times</small>
                </button>
              </li>
            ))}
          </ul>
        </section>
      </div>
    </>
  );
}

/**
 * The value may be text as well as a number, since revenue comes already formatted by formatCents.
 */
const MetricTile = ({ label, value }: { label: string; value: string | number }) => (
  <div className={styles.metric}>
    {label}
    <b>{value}</b>
  </div>
);
