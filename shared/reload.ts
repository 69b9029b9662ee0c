/**
 * What the app page hears when the user asks for a fresh one, as with F5. A page that cancels the event sees to it
 * itself; any other is loaded anew.
 */
export const RELOAD_ASKED = 'dovra-reload-asked';
