/** Texts that several parts of the insights screen share. */
export const insightsTexts = {
  noData: ['No synced data for the selected period yet.', 'Ingen synkad data för den valda perioden ännu.'],
  noDataYet: ['No synced data yet.', 'Ingen synkad data ännu.'],
  noComparison: ['No valid comparison', 'Ingen giltig jämförelse'],
  thisPeriod: ['This period', 'Denna period'],
  previousPeriod: ['Previous period', 'Föregående period'],
  selectedMonth: ['Selected month', 'Vald månad'],
  endDate: ['End date', 'Slutdatum'],
  totalRevenue: ['Total revenue', 'Total intäkt'],
  subscriptions: ['Subscriptions', 'Prenumerationer'],
  mediaSales: ['Media sales', 'Medieförsäljning'],
  tips: ['Tips', 'Dricks'],
  transactions: ['Transactions', 'Transaktioner'],
  whales: ['Whales', 'Storkunder'],
  bestTime: ['Best time to earn', 'Bästa tid att tjäna'],
  from: ['From', 'Från'],
  to: ['To', 'Till'],
} as const;
