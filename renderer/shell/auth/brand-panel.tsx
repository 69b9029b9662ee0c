/*
 * Draws the promotional side of the sign-in page: a pitch, a list of features and a closing line
 * over a decorative drawing. The texts are chosen with say on each render, and Contours needs no
 * input, so the panel has no state of its own.
 */
import { useTexts } from '../texts/texts.tsx';
import styles from './brand-panel.module.css';

export function BrandPanel() {
  const { say } = useTexts();
  // Each entry is a pair of title and text, which as const keeps as a tuple for the destructuring
  // below. The title is also the React key, so titles must differ within each language.
  const features = [
    [
      say('Everything important in one place', 'Allt viktigt på en plats'),
      say('Fansly, chats, revenue, content and plans.', 'Fansly, chattar, intäkter, innehåll och planer.'),
    ],
    [
      say('Insights that lead to action', 'Insikter som leder till handling'),
      say(
        'See opportunities, priorities and what performs.',
        'Se möjligheter, prioriteringar och vad som fungerar.',
      ),
    ],
    [
      say('Private and built for teams', 'Privat och byggt för team'),
      say('Every workspace and session stays isolated.', 'Varje workspace och session hålls isolerad.'),
    ],
  ] as const;
  return (
    <aside className={styles.panel}>
      <Contours />
      <div className={styles.pitch}>
        <p className={styles.badge}>
          {say('Built for modern creator teams', 'Byggd för moderna creator-team')}
        </p>
        <h2>
          {say('Run your entire creator business.', 'Driv hela din creator-verksamhet.')}{' '}
          <em>{say('Grow revenue.', 'Öka intäkterna.')}</em>
        </h2>
        <p>
          {say(
            'Dovra brings your team, creators, conversations and revenue into one focused workspace.',
            'Dovra samlar teamet, modellerna, konversationerna och intäkterna i ett fokuserat workspace.',
          )}
        </p>
      </div>
      <ul className={styles.features}>
        {features.map(([title, text]) => (
          <li key={title}>
            <strong>{title}</strong>
            <span>{text}</span>
          </li>
        ))}
      </ul>
      <p className={styles.trust}>
        <span aria-hidden="true">
          {['A', 'O', 'R', 'M'].map((initial) => (
            <i key={initial}>{initial}</i>
          ))}
        </span>
        <span>
          <strong>Dovra</strong>
          {say('An operating system for creator businesses', 'Ett operativsystem för creator-verksamheter')}
        </span>
      </p>
    </aside>
  );
}

/** The height lines of a mountain, drawn from one outline that shrinks towards its top. */
function Contours() {
  // The transforms apply from right to left: the outline's centre at 300,300 moves to the origin,
  // is scaled and turned there, then goes to its shifted place. Level 0 has scale 1.25; level 12
  // has 1.25 - 1.14 = 0.11, is turned by 48 degrees and is centred on 384,240. Two more levels
  // would make the scale negative and flip the outline.
  return (
    <svg className={styles.contours} viewBox="0 0 600 600" aria-hidden="true">
      {Array.from({ length: 13 }, (_, level) => (
        <path
          key={level}
          d="M300 40c96-22 204 40 236 128s-14 158 8 232-60 158-168 150-142 34-226-12S22 410 44 306 22 166 108 108 214 60 300 40z"
          transform={`translate(${300 + level * 7} ${300 - level * 5}) rotate(${level * 4}) scale(${1.25 - level * 0.095}) translate(-300 -300)`}
        />
      ))}
    </svg>
  );
}
