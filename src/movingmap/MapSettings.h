#pragma once

#include "core/containers/BaseArray.h"
#include "core/text/BaseString.h"
#include "vectordata/sources/MapChoices.h"

namespace notification {
/// On the main thread.
inline constexpr BaseString* mapListChanged = "map_list_changed"_S;
}  // namespace notification

class MapSourceAbstract;
class NotificationMessage;

/// The raster maps in the user's maps folder, in the user's order and each active or not, for peers to list and switch.
/// Tells of changes with `notification::mapListChanged`.
///
/// The list is read when it is first needed, and before each change it takes in what others have chosen since, so that
/// nothing is saved over choices that it has never seen. Shared; belongs to the main thread.
class MapSettings final : public Object<"MapSettings"> {
public:
    static MapSettings* sharedSettings();

    MapSettings();
    ~MapSettings() override;

    BaseTypedArray<MapSourceAbstract>* maps();
    /// -1 when no map has that path.
    int32_t indexOfMap(BaseString* path);

    struct AfterChange {
        bool notifies = false, saves = false;
    };
    /// Saves and notifies as asked, even when there is no such map.
    void setMapActive(uint32_t index, bool isActive, const AfterChange& after);
    /// From the list and the settings; the file stays.
    bool removeMapAtIndex(uint32_t index);
    void save();
    /// Reads the folder anew. Maps that the user's order doesn't know yet come first, and are active.
    void reload(bool notifies);

private:
    void newMapAvailable(NotificationMessage& message);
    /// The latest first.
    BaseTypedArray<MapSourceAbstract>* sourcesInMapsFolder();
    void arrangeAsStored();
    /// Takes over what others have chosen since. The caller holds the lock of the choices until its own change is
    /// saved.
    void followOthersChoices();

    Retained<BaseTypedArray<MapSourceAbstract>> maps_;  ///< null until it is read
    MapChoices choices_;                                ///< as they were last read or saved
    bool hasUnreadMap_ = false;                         ///< whose name is unknown: its entries are kept
};
