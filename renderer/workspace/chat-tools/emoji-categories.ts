export interface EmojiCategory {
  name: string;
  /** Where the Swedish name differs. */
  swedish?: string;
  tab: string;
  emojis: readonly string[];
}

const category = (name: string, tab: string, emojis: string, swedish?: string): EmojiCategory => ({
  name,
  swedish,
  tab,
  emojis: emojis.split(' ').filter(Boolean),
});

/** The picker's tabs. What was used lately stands in place of the first one's own. */
export const emojiCategories: readonly EmojiCategory[] = [
  category('Recent', '🕘', '', 'Senaste'),
  category(
    'Smileys',
    '😊',
    '😀 😃 😄 😁 😆 😅 😂 🤣 🙂 🙃 😉 😊 😇 🥰 😍 🤩 😘 😋 😛 😜 🤪 😝 🤑 🤗 🤭 😏 🥺 😈',
  ),
  category(
    'Hearts',
    '💖',
    '❤️ 🧡 💛 💚 💙 💜 🖤 🤍 🤎 💔 ❤️\u200d🔥 ❣️ 💕 💞 💓 💗 💖 💘 💝 💋 🥰 😍 😘 🔥 💦',
  ),
  category('Hands', '👋', '👋 🤚 🖐️ ✋ 👌 🤌 🤏 ✌️ 🤞 🫰 🤟 🤘 🤙 👈 👉 👆 👇 ☝️ 👍 👎 ✊ 👊 👏 🙌 🙏 💅 💪'),
  category('Symbols', '✨', '✅ ✔️ ❌ 💯 🔞 ⚠️ ❗ ❓ ‼️ 🔥 💦 ✨ 💫 ⭐ 🌟 💥 💬 💭 💤 🎵 🎶 🔔', 'Symboler'),
];
