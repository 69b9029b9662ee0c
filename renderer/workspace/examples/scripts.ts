import { previewCreators } from '../../shell/preview/team.ts';
import type { Texts } from '../../shell/texts/texts.tsx';

/** The scripts that the examples of the scripts screen and of the chat tools share. */
export const previewScripts = ({ say }: Pick<Texts, 'say'>) => [
  {
    id: 1,
    creator_id: 1,
    creator_name: previewCreators[0]!.display_name,
    title: say('Warm follow-up', 'Varm uppföljning'),
    body: say('I saved something special for you ✨', 'Jag sparade något speciellt till dig ✨'),
    category: 'PPV',
    price_cents: 2_490,
    has_media: true,
    media_count: 1,
    tags: ['PPV'],
  },
  {
    id: 2,
    creator_id: 2,
    creator_name: previewCreators[1]!.display_name,
    title: say('Soft opener', 'Mjuk öppning'),
    body: say('How has your evening been?', 'Hur har din kväll varit?'),
    category: 'Engagement',
    price_cents: 0,
    tags: ['Engagement'],
  },
];
